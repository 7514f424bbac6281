// Reads a draft and proposes how to improve it. The rules are fixed and run on the member's own
// device; of the draft's content only its title can ever get into a request for a review.

import { isUuidInAnyCase } from '../common/identifiers.js';
import { isOwnerOrAdmin, isRole } from '../common/roles.js';
import { cutText, textOf } from '../common/text.js';
import { directoryPreset } from './ai-directory.js';
import { type Activity, isActivity, ROLE_BY_ACTIVITY } from './vesk-context-coach/activities.js';
import { type Draft, readDraft } from './vesk-context-coach/draft.js';
import { RULES } from './vesk-context-coach/rules.js';

export const VESK_CONTEXT_SCHEMA = 'wovent.vesk.context-assistant.v1';

const MOST_SUGGESTIONS = 5;
const MOST_MISSING = 4;

export interface CoachObservation {
  readonly activity: string;
  /** The draft's fields, whatever they hold. */
  readonly source: Readonly<Record<string, unknown>>;
  readonly recordId?: string | null | undefined;
  readonly revision?: string | undefined;
}

function objectiveOf(activity: Activity, title: string, missing: readonly string[]): string {
  const gaps =
    missing.length > 0
      ? `missing ${missing.slice(0, MOST_MISSING).join(', ')}`
      : 'completeness and verification';
  return cutText(
    `Review ${activity} ${JSON.stringify(title)} for the signed-in organization. Assess ${gaps}. Prepare internal recommendations only; do not modify or publish without review.`,
    500,
  );
}

/** What the rules find in a draft: everything that is missing, and the first few suggestions. */
function judge(activity: Activity, draft: Draft) {
  const found = RULES.filter((rule) => rule.activities.includes(activity) && rule.fires(draft));
  const suggestions = found.map(({ id, message }) => ({
    id,
    message,
    kind: 'improvement' as const,
  }));
  if (suggestions.length === 0) {
    suggestions.push({
      id: 'independent-review',
      message: 'Consider an independent accuracy and completeness review.',
      kind: 'improvement',
    });
  }
  return {
    suggestions: suggestions.slice(0, MOST_SUGGESTIONS),
    missing: found.flatMap(({ missing }) => missing ?? []),
  };
}

/** The proposal for a draft; null for work that the coach has nothing to say about. */
export function proposeVESKContext({
  organizationId,
  userId,
  memberRole,
  activity,
  source,
  recordId,
  revision = 'draft',
  enabled = true,
}: CoachObservation & {
  readonly organizationId: string;
  readonly userId: string;
  readonly memberRole: string;
  readonly enabled?: boolean;
}) {
  const isKnown = isUuidInAnyCase(organizationId) && isUuidInAnyCase(userId) && isRole(memberRole);
  if (!enabled || !isKnown || !isActivity(activity)) return null;
  const roleId = ROLE_BY_ACTIVITY[activity];
  if (!directoryPreset(roleId)) {
    throw new Error('VESK specialist role absent from verified directory');
  }
  const draft = readDraft(source);
  const work = {
    schema: VESK_CONTEXT_SCHEMA,
    organizationId,
    userId,
    memberRole,
    activity,
    recordId: isUuidInAnyCase(recordId) ? recordId : null,
    revision: cutText(textOf(revision).trim(), 70),
    contentTransmitted: false,
    requiresUserApproval: true,
  } as const;
  if (draft.isProtected) {
    // It gets no suggestions, and no review can be requested for it.
    return {
      ...work,
      title: '',
      held: true,
      reason: 'protected-work',
      suggestedRoleId: null,
      suggestions: [],
      proposedTeamObjective: '',
      canRequestTeam: false,
    };
  }
  const title = cutText(draft.title || activity, 90);
  const { suggestions, missing } = judge(activity, draft);
  return {
    ...work,
    title,
    held: false,
    reason: null,
    suggestedRoleId: roleId,
    suggestions,
    proposedTeamObjective: objectiveOf(activity, title, missing),
    canRequestTeam: isOwnerOrAdmin(memberRole),
  };
}

export type CoachProposal = NonNullable<ReturnType<typeof proposeVESKContext>>;
