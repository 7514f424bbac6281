import type { ExecutorResult } from '../../workforce/agent-executor.js';

/** The code of a failed step that was given up before any of its work began. */
export const NOT_BEGUN = 'WORK_NOT_BEGUN';

/** What the graph runner reads of a step's signed work, be it a skill's or the executor's. */
export type StepResult = Pick<
  ExecutorResult,
  | 'organizationId'
  | 'employeeId'
  | 'assignmentId'
  | 'employeeName'
  | 'jobId'
  | 'response'
  | 'model'
  | 'citationStatus'
  | 'sourceHashes'
  | 'externalActionsExecuted'
  | 'telkPortableDispatchSha256'
  | 'nodeSignedReceipt'
>;
