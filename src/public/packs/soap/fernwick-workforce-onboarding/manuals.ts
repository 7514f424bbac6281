// The client's nine manuals. Wovent has none of them, so the paragraphs only say what needs evidence
// or a person's approval, and nothing about recipes, quantities or the firm.

export const MANUALS = Object.freeze({
  USER: '01_USER_MANUAL.md',
  FORMULATOR: '02_FORMULATOR_RD_MANUAL.md',
  MANUFACTURING: '03_MANUFACTURING_MANUAL.md',
  QUALITY: '04_QA_MANUAL.md',
  FARM: '05_BOTANICAL_FARM_MANUAL.md',
  LABELS: '06_LABEL_PRINTING_MANUAL.md',
  ADMIN: '07_ADMIN_MANUAL.md',
  RECOVERY: '08_INSTALLATION_RECOVERY_MANUAL.md',
  LAB: '11_FULL_FORMULATION_LAB_MANUAL.md',
} as const);

/**
 * The union of the file names, not of the keys: '04_QA_MANUAL.md' is a Manual, 'QUALITY' is not.
 * It is derived from MANUALS, so a new entry there extends it without an edit here.
 */
export type Manual = (typeof MANUALS)[keyof typeof MANUALS];

/**
 * Keyed by file name, so a role that carries its manual's name finds the matching paragraph
 * directly. Because the type is a Record over Manual, the compiler rejects a manual without a
 * paragraph, and also a key that is no manual. The computed keys take the names from MANUALS, so
 * renaming a file there changes this table too. Two manuals must not share a file name: they would
 * share one key, and only the later paragraph would remain.
 */
export const SOP_BOUNDS: Readonly<Record<Manual, string>> = Object.freeze({
  [MANUALS.USER]:
    'Work from the current approved record and name its revision. A draft stays a draft until the responsible person has approved it, and nothing reaches a customer or the public before that.',
  [MANUALS.FORMULATOR]:
    'A calculated formula is research. Every saponification value, purity and usage limit needs a current supplier document, and a qualified person must review and lock a formula before it is used.',
  [MANUALS.MANUFACTURING]:
    'Production release needs a locked qualified formula, an approved bill of materials and a QA specification. Lots, weighings and deviations need a record by the trained person who did the work. No plan or calculation counts as a batch that was made.',
  [MANUALS.QUALITY]:
    'A result counts only with its sample, method, date and the person who observed it. Missing or failed evidence keeps a lot on hold, and only an authorized person who did not make the batch may lift that hold.',
  [MANUALS.FARM]:
    'A botanical needs a confirmed identity and a traceable record of growing, treatment, harvest and drying. It becomes an ingredient only after a qualified person has accepted that lot.',
  [MANUALS.LABELS]:
    'A label must be checked against the locked formula and the current Canadian requirements. Every claim needs evidence, and a person must approve the exact proof before printing. Any change needs a new review.',
  [MANUALS.ADMIN]:
    "Changes to access, master data, suppliers and retained records need the owner's approval and a traceable reason. A correction keeps the earlier entry visible. No purchase or payment follows from a draft.",
  [MANUALS.RECOVERY]:
    "An installation, upgrade or restore needs the owner's approval and a verified backup beforehand. A backup is proven only by a restore on a separate copy whose records a person has checked.",
  [MANUALS.LAB]:
    'A trial needs a written aim, identified materials and recorded observations, including failures. Predicted properties are not test results. Moving from trial to product needs safety evidence and approval by a qualified person.',
});
