// Which one or two roles an objective calls for, by fixed rules and without a model.

import { cutText } from '../../../../public/common/text.js';
import { CHECKLISTS } from '../../effects/verified-work-coach/checklists.js';
import type { SourceType } from '../../work-basis/organization-work-context.js';
import { rankDirectorySpecialists } from '../directory-staffing.js';
import { withoutFixedEvidence } from '../organization-work-observer.js';
import { CUSTOM_TEMPLATE } from './employee-records.js';

const DIAGNOSTICS = /\b(?:diagnos\w*|scan|tests?|wovent|audit)\b/i;
const CUSTOM_REQUEST = /\b(?:custom (?:ai )?employee|new (?:custom )?specialist)\b/i;
const UP_TO_CUSTOM_REQUEST = new RegExp(`^.*?${CUSTOM_REQUEST.source}`, 'i');

const PEER_SCORE = 12;
const CREDIBLE_SCORE = 10;

const ENGINEERS = ['software-engineer', 'qa-engineer'];
const GENERALISTS = ['project-manager', 'operations-manager'];

/** The first that matches decides. */
const KEYWORD_BUCKETS: readonly (readonly [RegExp, readonly string[]])[] = [
  [
    /\b(?:code|software|app|program|debug|bug|feature|deploy|api|develop|engineering build)\b/i,
    ENGINEERS,
  ],
  [/\b(?:website|design|graphic|interface|ui|ux|layout)\b/i, ['product-designer', 'qa-engineer']],
  [
    /\b(?:document|form|template|records|revision|file|report|minutes)\b/i,
    ['document-controller', 'project-manager'],
  ],
  [
    /\b(?:financ\w*|reconcil\w*|budget|account|cost|expenses|payroll)\b/i,
    ['accountant', 'financial-analyst'],
  ],
  [/\b(?:spreadsheet|sheet|formula|cell|table|pivot)\b/i, ['data-analyst', 'financial-analyst']],
  [
    /\b(?:soap|scent|ifra|fragrance|batch|manufactur\w*)\b/i,
    ['manufacturing--manufacturing-engineer', 'manufacturing--quality-assurance-manager'],
  ],
  [
    /\b(?:privacy|security|data breach|cyber|permission|audit access)\b/i,
    ['cybersecurity', 'compliance'],
  ],
  [/\b(?:scouts?|camp|youth|volunteer|outdoor activity)\b/i, ['operations-manager', 'compliance']],
  [
    /\b(?:research|evidence|study|compare sources|investigat\w*)\b/i,
    ['research-scientist', 'data-analyst'],
  ],
  [
    /\b(?:marketing|campaign|social media|promotion|advertis\w*)\b/i,
    ['marketing-manager', 'social-media'],
  ],
  [
    /\b(?:schedule|calendar|meeting|organize|project|plan|deadline|coordinate|team)\b/i,
    ['project-manager', 'executive-assistant'],
  ],
];

/** Directory ids, the lead first; or the custom template alone. */
export function chooseRoles(stated: string): readonly string[] {
  const objective = withoutFixedEvidence(stated);
  if (/\bKELVO\b/i.test(objective) && DIAGNOSTICS.test(objective)) return ENGINEERS;
  if (CUSTOM_REQUEST.test(objective)) return [CUSTOM_TEMPLATE];
  const ranked = rankDirectorySpecialists(objective, { max: 8 });
  const named = ranked.find(({ exactTitle }) => exactTitle);
  if (named) {
    const peer = ranked.find((other) => other !== named && other.score >= PEER_SCORE);
    return peer ? [named.id, peer.id] : [named.id];
  }
  const bucket = KEYWORD_BUCKETS.find(([words]) => words.test(objective));
  if (bucket) return bucket[1];
  const credible = ranked.filter(({ score }) => score >= CREDIBLE_SCORE).slice(0, 2);
  return credible.length > 0 ? credible.map(({ id }) => id) : GENERALISTS;
}

/** The roles in which the organization has employees. */
export interface FilledRoles {
  /** Those of employees who may work, or can be given the permission. */
  readonly open: ReadonlySet<unknown>;
  /** Those of employees whose permission an owner has revoked. */
  readonly barred: ReadonlySet<unknown>;
}

/**
 * The same, but the lead of a record's review has a checklist for records of its kind. The place of
 * a barred role goes to another that is filled and has such a checklist, or stays empty. Nobody is
 * hired for it, since that would get around the owner, so there may be no reviewers at all.
 */
export function chooseReviewers(
  objective: string,
  sourceType: SourceType,
  { open, barred }: FilledRoles,
): readonly string[] {
  const { roles } = CHECKLISTS[sourceType];
  const [first = '', ...second] = chooseRoles(objective);
  const isFit = roles.includes(first);
  const lead = isFit ? first : (roles.find((role) => !second.includes(role)) ?? first);
  const chosen = [lead, ...second];
  const standIns = roles.filter((role) => open.has(role) && !chosen.includes(role));
  const team = chosen.flatMap((role) =>
    barred.has(role) && !open.has(role) ? (standIns.shift() ?? []) : role,
  );
  return roles.includes(team[0] ?? '') ? team : [];
}

/** Whether a record has no reviewers. */
export function lacksReviewers(
  objective: string,
  sourceType: SourceType,
  filled: FilledRoles,
): boolean {
  const { roles } = CHECKLISTS[sourceType];
  // Asked first because it is quick, and a record that waits is asked about at every tick.
  const mayLack =
    roles.some((role) => filled.barred.has(role)) && !roles.some((role) => filled.open.has(role));
  return mayLack && chooseReviewers(objective, sourceType, filled).length === 0;
}

/** "Hire a custom employee for trail upkeep" gives "trail upkeep". */
export function customRoleOf(objective: string): string {
  const role = objective.replace(UP_TO_CUSTOM_REQUEST, '').replace(/\b(?:for|to|that|who)\b/i, '');
  return cutText(role.trim(), 90) || 'Organization Specialist';
}
