import type { StepResult } from '../../effects/skill-result.js';
import type { Dispatch } from './dispatch.js';
import type { FollowUp } from './step-report.js';

/** A step's signed work, and what remains to do once that is stored as a worklog. */
export interface BranchRun {
  readonly result: StepResult;
  readonly followUp: () => Promise<FollowUp>;
}

/** Answers null for a step that it does not take. */
export type Branch = (dispatch: Dispatch) => Promise<BranchRun | null>;

/** One way to do a step. `when` answers what the work is about, or null to pass the step on. */
export const branch =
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
