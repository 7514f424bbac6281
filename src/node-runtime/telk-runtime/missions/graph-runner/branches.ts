// Who does a step's work: the first of four skills that takes it, else the executor. Only the stored
// assignment, the employee's role and the owner's grants decide what a step may write.

import { isAnalyst } from '../../../../public/workforce/named-employees.js';
import { isRefusal, succeeds } from '../../../common/refusal.js';
import type { Scope } from '../../../workforce/node-authority.js';
import {
  analyseSheet,
  executeVerifiedSheetAudit,
  verifyStoredSheetAudit,
} from '../../effects/sheet-audit-effect.js';
import type { StepResult } from '../../effects/skill-result.js';
import { executeSourceBoundCorraReason } from '../../effects/source-bound-corra-draft.js';
import {
  executeVerifiedCalendarDraft,
  hasPendingCalendarDraft,
  isScheduler,
  proposeSourceBoundCalendarDraft,
  verifySyncedCalendarDraft,
} from '../../effects/verified-calendar-draft.js';
import { showsError } from '../../effects/verified-work-coach/shown-errors.js';
import {
  executeVESKWorkCoaching,
  supportsVESKWorkCoaching,
} from '../../effects/verified-work-coach.js';
import type { VerifiedWorkContext } from '../../work-basis/organization-work-context.js';
import { writeControlledDocument } from './controlled-document.js';
import { type Dispatch, requireStepGrant, skillOrder } from './dispatch.js';
import { runExecutor } from './executor-branch.js';
import { askSecondAnalyst } from './second-analyst.js';
import { runnerRefusal } from './services.js';
import type { FollowUp } from './step-report.js';

/** A step's signed work, and what remains to do once that is stored as a worklog. */
interface BranchRun {
  readonly result: StepResult;
  readonly followUp: () => Promise<FollowUp>;
}

/** Answers null for a step that it does not take. */
type Branch = (dispatch: Dispatch) => Promise<BranchRun | null>;

/** One way to do a step. `when` answers what the work is about, or null to pass the step on. */
const branch =
  <Subject, Result extends StepResult>(row: {
    when(dispatch: Dispatch): Subject | null | Promise<Subject | null>;
    run(dispatch: Dispatch, subject: Subject): Promise<Result>;
    followUp(dispatch: Dispatch, result: Result, subject: Subject): FollowUp | Promise<FollowUp>;
  }): Branch =>
  async (dispatch) => {
    const subject = await row.when(dispatch);
    if (subject === null) return null;
    const result = await row.run(dispatch, subject);
    return { result, followUp: async () => row.followUp(dispatch, result, subject) };
  };

/** The step's pinned record, if the employee's role has a checklist for its kind. */
function coachedSource({ context, employee }: Dispatch): VerifiedWorkContext | null {
  const employeeTemplateId = employee.values.templateId;
  return context && supportsVESKWorkCoaching({ ...context, employeeTemplateId }) ? context : null;
}

/** A tool never follows from a role: it takes the owner's own mission and a grant for that tool. */
const mayUse = async (dispatch: Dispatch, scope: Scope): Promise<boolean> =>
  dispatch.requester.organizationRole === 'owner' && succeeds(requireStepGrant(dispatch, scope));

/** Whether a skill would take this source. One that it refuses gets a checklist in its place. */
function accepts(dryRun: () => unknown): boolean {
  try {
    dryRun();
    return true;
  } catch (error) {
    if (isRefusal(error)) return false;
    throw error;
  }
}

const groundedDraft = branch({
  when: ({ draft }) => (draft?.isGrounded ? draft : null),
  run: (dispatch, { source }) =>
    executeSourceBoundCorraReason({
      ...skillOrder(dispatch),
      approvedSource: source,
      expectedSourceSha256: source.values.sourceSha256,
    }),
  followUp: (dispatch, result, draft) => writeControlledDocument(dispatch, draft, result, result),
});

const sheetAudit = branch({
  async when(dispatch) {
    const source = coachedSource(dispatch);
    const fits =
      source?.sourceType === 'sheet' &&
      isAnalyst(dispatch.employee) &&
      accepts(() => analyseSheet(source));
    return fits && (await mayUse(dispatch, 'sheet.audit')) ? source : null;
  },
  run: (dispatch, sourceContext) =>
    executeVerifiedSheetAudit({ ...skillOrder(dispatch), sourceContext }),
  async followUp(dispatch, result, { sourceSha256 }) {
    const { taskId, employeeId } = dispatch.claim;
    const { nodeSignedReceipt: signed, verifiedSheetAuditReceipt: audit } = result;
    const stored = await verifyStoredSheetAudit(skillOrder(dispatch));
    if (
      stored.auditSha256 !== audit.auditSha256 ||
      stored.sourceSha256 !== sourceSha256 ||
      stored.employeeId !== employeeId
    ) {
      throw runnerRefusal(502, 'stored organization spreadsheet audit does not match signed task');
    }
    const sheetAuditSha256 = audit.auditSha256;
    const peer = await askSecondAnalyst(dispatch);
    return {
      evidence: peer.evidence
        ? { originalSigned: signed, sheetAuditSha256, ...peer.evidence }
        : { signed, sheetAuditSha256, verifiedSourceSha256: sourceSha256 },
      outputRef: taskId,
      report: {
        verifiedSheetAuditWritten: true,
        verifiedSheetAuditSha256: sheetAuditSha256,
        auditedSheetFormulaCount: audit.formulaCount,
        ...peer.report,
      },
    };
  },
});

const calendarDraft = branch({
  async when(dispatch) {
    const source = coachedSource(dispatch);
    const fits =
      source?.sourceType === 'event' &&
      isScheduler(dispatch.employee) &&
      !hasPendingCalendarDraft(dispatch.organization, source) &&
      accepts(() => proposeSourceBoundCalendarDraft({ sourceContext: source }));
    return fits && (await mayUse(dispatch, 'calendar.draft')) ? source : null;
  },
  run: (dispatch, sourceContext) =>
    executeVerifiedCalendarDraft({ ...skillOrder(dispatch), sourceContext }),
  async followUp(dispatch, result, { sourceSha256 }) {
    const { eventId } = result.verifiedCalendarDraftReceipt;
    const stored = await verifySyncedCalendarDraft(skillOrder(dispatch));
    if (
      stored.eventId !== eventId ||
      stored.sourceSha256 !== sourceSha256 ||
      !stored.sourceStillCurrent
    ) {
      throw runnerRefusal(502, 'persisted source-bound tentative calendar event invalid');
    }
    return {
      evidence: {
        signed: result.nodeSignedReceipt,
        calendarEventId: eventId,
        originalSourceSha256: sourceSha256,
      },
      outputRef: eventId,
      report: {
        verifiedCalendarDraftWritten: true,
        verifiedCalendarDraftId: eventId,
        verifiedCalendarSourceSha256: sourceSha256,
        ownerApprovalRequired: true,
      },
    };
  },
});

const checklist = branch({
  when: coachedSource,
  run: (dispatch, sourceContext) =>
    executeVESKWorkCoaching({
      ...skillOrder(dispatch),
      sourceContext,
      employeeTemplateId: dispatch.employee.values.templateId,
      showsError: showsError(dispatch.organization.ops, sourceContext.sourceId),
    }),
  followUp: (dispatch, result) =>
    dispatch.draft
      ? writeControlledDocument(dispatch, dispatch.draft, result)
      : {
          report: {
            observedWorkCoached: true,
            observedWorkMissingCount: result.verifiedWorkCoachReceipt.missingCount,
          },
        },
});

const SKILLS: readonly Branch[] = [groundedDraft, sheetAudit, calendarDraft, checklist];

export async function runBranch(dispatch: Dispatch): Promise<BranchRun> {
  for (const skill of SKILLS) {
    const run = await skill(dispatch);
    if (run) return run;
  }
  const result = await runExecutor(dispatch);
  return {
    result,
    async followUp() {
      const { draft } = dispatch;
      const written = draft && (await writeControlledDocument(dispatch, draft, result));
      return { ...written, report: { ...written?.report, usedReasoningModel: true } };
    },
  };
}
