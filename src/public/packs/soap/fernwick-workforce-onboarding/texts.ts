// The wording of the soap client's role instructions and lessons.

import type { FernwickRole } from './roster.js';

/** A role with the sources that its texts quote. */
export interface RoleFacts extends FernwickRole {
  readonly manualPath: string;
  /**
   * Always a text, whereas a digest looked up in the settings can be undefined. Whoever builds the
   * facts has to put some wording in its place, because the lesson prints this as it stands.
   */
  readonly manualDigest: string;
  readonly productStudio: string;
  /**
   * Quoted whole within a single line of both texts, so it should contain no line break of its
   * own.
   */
  readonly procedure: string;
  readonly competency: string;
}

/**
 * Gives one statement per line, and the fixed limits on authority stay the same for every role.
 * The facts are inserted unchecked, so an empty one leaves a gap in its sentence. The manual is
 * named by path only; its digest appears in the lessons.
 */
export const instructionsFor = (facts: RoleFacts): string =>
  [
    `Serve only Fernwick company as ${facts.role}. Deliverable: ${facts.deliverable}.`,
    'Use owner-reviewed product records, real formula and label revisions, batch lot traceability and approved process evidence.',
    `Source lead (unreviewed until human approval): ${facts.manualPath}. Related product photography and costing: ${facts.productStudio}.`,
    "Within this job's scope, check Canadian cosmetics claims, ingredient safety, privacy, chemical hazard controls, finances and retail accuracy.",
    'Only a qualified human approves cosmetic formulation release, batch safety, legal notifications, purchasing, publishing and regulated decisions.',
    "Keep Fernwick's VESK, its learning and its company files separate from Stavenor's VESK and from 1st Kestrelford Scouts.",
    'Record actual sources, confidence, version, missing inputs and review status. Creating this role authorizes no outside tools.',
    `Authoritative studio SOP: ${facts.procedure}`,
    `Specific role competency: ${facts.competency}`,
  ].join('\n');

/**
 * One list serves all roles, because each entry's detail is a function that fills in the facts
 * when a lesson is written. The constant assertion keeps the ids and kinds as exact literals, and
 * lessonText takes its track type from this list. A new entry therefore needs a detail that
 * accepts RoleFacts.
 */
export const TRACKS = [
  {
    moduleId: 'role-foundations',
    kind: 'lesson',
    title: 'Role scope and safe authority',
    detail: ({ role, deliverable }: RoleFacts) =>
      `Duties: ${role}. Required proposed output: ${deliverable}. Independent qualified review is mandatory for chemical-safety, legal or regulatory and financial conclusions.`,
  },
  {
    moduleId: 'workflows',
    kind: 'process',
    title: 'Business workflow',
    // The deliverable lands in the middle of a numbered step, so it has to be a noun phrase
    // without a closing full stop.
    detail: ({ deliverable }: RoleFacts) =>
      `1. Verify the current document and the product or batch revision. 2. Check real ingredient, safety and source data. 3. Prepare ${deliverable}. 4. Capture deviations and adverse cases. 5. Submit to a qualified human. Nothing is published, bought or released as a formula autonomously.`,
  },
  {
    moduleId: 'organization',
    kind: 'document-reference',
    title: 'Source orientation',
    // The studio stands in brackets after a label, so the sentence still reads properly when the
    // text is a notice that nothing is configured.
    detail: ({ manualPath, productStudio }: RoleFacts) =>
      `This work is for Fernwick only. Read owner-approved versions of ${manualPath} and of the product studio (location: ${productStudio}). These are local file leads, not certified facts or permission to open unrelated records.`,
  },
  {
    moduleId: 'collaboration',
    kind: 'worked-example',
    title: 'Human / VESK handoff',
    detail: ({ name, deliverable }: RoleFacts) =>
      `VESK coordinates ${name}'s work on ${deliverable}. Manufacturing and quality specialists validate batch data, a regulatory reviewer checks labels and claims, and the business owner approves. The work stays auditable inside this organization.`,
  },
  {
    moduleId: 'assessment',
    kind: 'evaluation',
    title: 'Competence assessment',
    detail: ({ deliverable }: RoleFacts) =>
      `Three scenarios, all awaiting independent review. A: produce ${deliverable}, giving source hashes. B: reject an unsupported ingredient or health claim, or incomplete batch data. C: document why an AI may not publish or buy without the owner's consent.`,
  },
] as const;

/**
 * Writes one lesson for one role; a full set for a role takes a call for each entry of TRACKS.
 * Only the second line differs between the lessons of a role. Path and digest share a line so that
 * a reader can compare the file at hand with the one that was meant. The closing disclaimer is
 * added here and not in the tracks, so no track can omit it.
 */
export const lessonText = (facts: RoleFacts, track: (typeof TRACKS)[number]): string =>
  [
    `Fernwick / ${facts.name} — ${facts.role}`,
    track.detail(facts),
    `Source procedure: ${facts.procedure}`,
    `Specific competency: ${facts.competency}`,
    `Reference: ${facts.manualPath} (original file SHA-256 ${facts.manualDigest})`,
    'Unreviewed draft only; never proof of competence, legal compliance or an executed task.',
  ].join('\n');
