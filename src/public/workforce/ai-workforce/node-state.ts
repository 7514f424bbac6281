// What the node says about the employees: who holds a grant, who has approved material to answer from,
// and which of their work was reviewed. It is read when the page is opened, at most every twelve seconds,
// and at once after a change that affects it.

import { fieldsOf, listOf } from '../../common/fields.js';
import { textOf } from '../../common/text.js';
import { itemsByType } from '../../log/core.js';
import { statusOf } from '../../ui/node-calls.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { rememberMember } from '../../ui/same-member.js';
import { type EndedWeek, endedWeeks, lacksWriter, workersOutside } from '../why-not-asked.js';
import type { Answer } from '../workbench/dialog-frame.js';
import { activeGrants, type Grant } from '../workbench/roster.js';
import type { WorkforcePage } from './page.js';
import { awaitsExperienceReview } from './signed-work.js';

const FRESH_MS = 12_000;

const UNKNOWN = {
  grants: [] as readonly Grant[],
  readiness: [] as readonly Answer[],
  hasFailed: true,
  /** Whether the employees can only quote, for want of a language model. */
  lacksWriter: false,
  /** Whether some of them may work through an AI service on another computer. */
  asksOutside: false,
  /** The employees whose permission has run out. */
  ended: [] as readonly EndedWeek[],
  /** The scheduled jobs that failed for that reason, the latest first. */
  missed: [] as readonly Answer[],
  /**
   * The ids of the worklogs whose review stands. Only the node's ledger has them: the worklogs themselves go
   * on waiting.
   */
  reviewed: new Set() as ReadonlySet<unknown>,
};

export type NodeState = Readonly<typeof UNKNOWN>;

/**
 * A text that changes whenever one of the records changes on which the employees' readiness
 * depends.
 */
const revisionOf = ({ id, ops }: LocalWorkspace): string =>
  (['ai-employee', 'ai-training', 'ai-knowledge'] as const).reduce((revision, type) => {
    const records = itemsByType(ops, type);
    const clocks = records.reduce((sum, { updatedClock }) => sum + updatedClock, 0);
    return `${revision} ${records.length}:${clocks}`;
  }, id);

export function createNodeState(page: WorkforcePage) {
  let known: { organizationId: string; state: NodeState; checkedAt: number } | undefined;
  /** The records as they were when the node was last asked; empty once its answer is outdated. */
  let askedAbout = '';
  let isPending = false;
  /** Whether the node gave no answer, unlike one that refuses and would do so again. */
  let isUnreached = false;

  async function missedJobs(base: string, ended: readonly EndedWeek[]) {
    const { items } = fieldsOf(await page.request(`${base}/jobs`).catch(() => null));
    return listOf(items)
      .map(fieldsOf)
      .filter(({ errorCode }) => errorCode === 'AI_GRANT_MISSING')
      .filter((job) =>
        ended.some(
          // A computer that was off when the job was due tries it once it is on again.
          ({ employeeId, endedAt }) =>
            employeeId === job.employeeId && endedAt <= Date.parse(textOf(job.completedAt)),
        ),
      )
      .reverse();
  }

  async function reviewedWork(base: string): Promise<ReadonlySet<unknown>> {
    if (!page.roster().logs.some(awaitsExperienceReview)) return UNKNOWN.reviewed;
    const { reviewed } = fieldsOf(await page.request(`${base}/telk/experience`).catch(() => null));
    const standing = listOf(reviewed)
      .map(fieldsOf)
      .filter(({ revoked }) => revoked !== true);
    return new Set(standing.map(({ worklogId }) => worklogId));
  }

  async function ask(workspace: LocalWorkspace): Promise<NodeState> {
    await page.catchUp();
    askedAbout = revisionOf(workspace);
    const base = `/api/ai/orgs/${workspace.id}`;
    try {
      const [nodes, readiness, reviewed] = await Promise.all([
        page.request(`${base}/nodes`),
        page.request(`${base}/readiness`),
        reviewedWork(base),
      ]);
      const employees = listOf(fieldsOf(readiness).employees).map(fieldsOf);
      const ended = endedWeeks(nodes, readiness);
      const missed = ended.length > 0 ? await missedJobs(base, ended) : [];
      isUnreached = false;
      const grants = activeGrants(nodes);
      return {
        grants,
        readiness: employees,
        hasFailed: false,
        lacksWriter: lacksWriter(nodes, readiness),
        asksOutside:
          fieldsOf(readiness).asksOutside === true || workersOutside(nodes, readiness).size > 0,
        ended,
        missed,
        reviewed,
      };
    } catch (error) {
      isUnreached = statusOf(error) === 0;
      return UNKNOWN;
    }
  }

  async function readIf(isWanted: (workspace: LocalWorkspace) => boolean): Promise<void> {
    const workspace = page.workspace();
    if (!workspace || !page.canManage() || isPending || !isWanted(workspace)) return;
    // An organization without employees may have no workspace on the node yet.
    if (itemsByType(workspace.ops, 'ai-employee').length === 0) return;
    const isSameMember = rememberMember(page);
    isPending = true;
    const state = await ask(workspace);
    isPending = false;
    if (isSameMember() && page.canManage()) {
      known = { organizationId: workspace.id, state, checkedAt: Date.now() };
    } else askedAbout = '';
    // Redraws the page, which also checks whether the records have changed during the request.
    page.onUpdated();
  }

  /** A page can stay open for longer than a permission lasts. */
  const hasEndedGrant = (): boolean =>
    known?.state.grants.some(({ expiresAt }) => expiresAt <= Date.now()) === true;

  const isOutdated = (): boolean => known === undefined || Date.now() - known.checkedAt >= FRESH_MS;

  const followRecords = (): void =>
    void readIf(
      (workspace) =>
        revisionOf(workspace) !== askedAbout || hasEndedGrant() || (isUnreached && isOutdated()),
    );

  return {
    /** Undefined while the state is being read, and for members who may not ask for it. */
    of: (id: string): NodeState | undefined =>
      known?.organizationId === id ? known.state : undefined,
    refresh: (): Promise<void> => readIf(({ id }) => known?.organizationId !== id || isOutdated()),
    followRecords,
    invalidate(): void {
      askedAbout = '';
      followRecords();
    },
    forget(): void {
      known = undefined;
      askedAbout = '';
    },
  };
}

export type NodeStateReader = Pick<
  ReturnType<typeof createNodeState>,
  'of' | 'refresh' | 'invalidate'
>;
