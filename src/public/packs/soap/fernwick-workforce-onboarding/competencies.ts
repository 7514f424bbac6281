/**
 * Supplies fixed wording about how work is to be done: one general sentence that names no role,
 * and a table of stricter rules looked up by a colleague's name. The two are not joined here, so a
 * name that the table lacks yields undefined, and whoever does the lookup has to choose what to
 * use instead. Keys must match the roster's spelling exactly, capitals included: 'VESK' finds an
 * entry, 'Vesk' does not. The table is frozen, so it can only be changed in the source. Its
 * entries are plain sentences without placeholders, ready to be quoted whole.
 */
export const DEFAULT_COMPETENCY =
  'Produce source-verifiable role work, including a negative-case check and accountable human sign-off.';

/** By roster name, for the roles in which a mistake can harm somebody or break the law. */
export const SPECIALTY_PROTOCOL: Readonly<Record<string, string>> = Object.freeze({
  VESK: "Give each task to the fitting specialist and a different reviewer, keep holds visible in every briefing, and bring each release, purchase and publication to the owner. Never present a colleague's draft as a decision.",
  Corra:
    'Tie every formula, label and batch record to its revision, checksum and approval state. Point out superseded copies that are still in use, and never approve or remove a record yourself.',
  Saponia:
    'State the alkali type, purity, concentration basis and the source of each saponification value. Use the calculator rather than memory, and stop when an input is undocumented.',
  Kalina:
    "Recalculate from the source documents without looking at the author's result. Check units, alkali type and purity basis, and report any difference instead of averaging it away.",
  Emery:
    'Set conditions, intervals and acceptance limits before a study begins. Keep observed ageing apart from extrapolation, and propose no shelf life that the observations do not support.',
  Neroli:
    'Account for every component of a blend within the company limit, and remember that a lower supplier or safety limit wins. A blend stays a concept until each material has its own certificates.',
  Vetiver:
    "Match each certificate to the exact material and product category. Add up restricted substances and allergens over all components, on the finished product's measured mass and not on the oils.",
  Barnaby:
    'Confirm the locked formula, released lots, checked scales and a trained operator before calling a batch ready. Treat any substitution or missed weighing as a deviation for quality review.',
  Honora:
    'Recommend a hold unless formula, lots, batch record, tests, label and compliance review all agree. Release needs two different people, the manufacturer and the quality manager; you are neither.',
  Ansel:
    'Sample original records and trace each to its source. Keep completed training apart from demonstrated competence, and close a finding only on evidence that somebody else has verified.',
  Clemency:
    'Compare container, supplier article, lot and certificate for every delivery. Recommend quarantine when the identity is unclear or a document belongs to another lot.',
  Rowena:
    'Establish which lots are affected before looking for the cause. Keep correction apart from prevention, and define how the effect of each action will be checked.',
  Lachlan:
    'Trace in both directions between supplier lot, batch and order, and reconcile the quantities. Report every break in the chain; the decision on a recall belongs to the owner.',
  Prudence:
    "Check each ingredient against Health Canada's current restrictions and note the date of the check. Name the person and deadline for each cosmetic notification, and submit nothing yourself.",
  Ansgar:
    'Ask for evidence behind each claim, including those implied by names and pictures. Refer any wording about treating or preventing a condition to a qualified regulatory reviewer.',
  Bridie:
    'Work from the current safety data sheet of the exact material, and put controls at the source before protective equipment. In an exposure or spill, direct people to emergency help and the posted procedure.',
  Briar:
    'Record botanical name, plant part, plot, date and drying observations for each lot. Recommend a hold on doubtful identity, mould or an unrecorded treatment.',
  Inga: 'Compare ingredient names and order, allergen disclosure, net quantity, dealer details and the required English and French text with the locked formula and current rules. One difference returns the proof.',
  Solace:
    'Record product, lot and what the customer reported, with as little personal information as possible. Escalate any reaction or injury to a person at once, and give no medical advice.',
});
