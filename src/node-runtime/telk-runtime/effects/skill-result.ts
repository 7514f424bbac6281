import type { SignedNodeReceipt } from '../../workforce/node-authority.js';
import type { SourceHash } from '../../workforce/reasoning.js';

/** The code of a failed step that was given up before any of its work began. */
export const NOT_BEGUN = 'WORK_NOT_BEGUN';

/** What the graph runner reads of a step's signed work, be it a skill's or the executor's. */
export interface StepResult {
  readonly organizationId: string;
  readonly employeeId: string;
  readonly assignmentId: string | null;
  readonly employeeName: string;
  readonly jobId: string;
  readonly response: string;
  readonly model: string;
  readonly citationStatus: string;
  readonly sourceHashes: readonly SourceHash[];
  readonly externalActionsExecuted: boolean;
  /** The digest of the portable task that the work was dispatched with. */
  readonly telkPortableDispatchSha256: string | null;
  readonly nodeSignedReceipt: SignedNodeReceipt;
}

/** What every skill answers. Each adds one receipt field of its own. */
export interface SkillResult extends StepResult {
  readonly assignmentId: string;
  readonly sourceHashes: readonly { readonly id: string; readonly sha256: string }[];
  readonly externalActionsExecuted: false;
  readonly professionalCompetenceCertified: false;
  readonly telkPortableDispatchSha256: string;
}
