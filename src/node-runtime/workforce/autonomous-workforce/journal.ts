import { join } from 'node:path';
import { type Infer, is } from '../../../public/common/shapes.js';
import { OWNER_FOLDER } from '../../common/files.js';
import { openJournalFile } from '../../common/journal-file.js';
import { refusal } from '../../common/refusal.js';
import { WORK_STATUSES } from '../unattended-work.js';

export const AUTONOMY_SCHEMA = 'wovent.vesk.autonomous-workforce.v1';
export const MOST_STEPS = 5;

const text = is.text();

const stepFields = {
  assignmentId: text,
  employeeId: text,
  reviewerAssignmentId: is.nullable(text),
  reviewerEmployeeId: is.nullable(text),
  /** The organization's manager when the mission was submitted. */
  managedBy: text,
  /** What the assignments said when the mission was submitted (`ordered-words`). */
  wordsSha256: is.optional(text),
  reviewerWordsSha256: is.optional(text),
};

const MissionStep = is.object(stepFields);
export type MissionStep = Infer<typeof MissionStep>;

const AutonomousMission = is.object({
  id: text,
  organizationId: text,
  /** The fields of the first step. */
  ...stepFields,
  steps: is.optional(is.list(MissionStep)),
  /** How many steps are completed. */
  stepIndex: is.optional(is.integer({ min: 0 })),
  /** The user id of the owner or admin who submitted it. */
  authorizedBy: text,
  createdAt: text,
  status: is.oneOf(...WORK_STATUSES),
  phase: is.oneOf(
    'specialist',
    'specialist-completed',
    'retry-wait',
    'blocked',
    'human-acceptance',
  ),
  attempts: is.integer({ min: 0 }),
  startedAt: is.optional(text),
  retryAt: is.optional(is.nullable(text)),
  /** The latest of the draft notes. */
  artifactId: is.nullable(text),
  artifactIds: is.optional(is.list(text)),
  worklogIds: is.list(text),
  completedAt: is.nullable(text),
  error: is.nullable(text),
  /** What the refusal behind `error` is called. */
  errorCode: is.optional(text),
});
export type AutonomousMission = Infer<typeof AutonomousMission>;

/**
 * A mission with a single step may be stored without a list. Its own fields then describe that
 * step.
 */
export const stepsOf = (mission: AutonomousMission): readonly MissionStep[] =>
  mission.steps?.length ? mission.steps : [mission];

/** The missions of all organizations, in the order of their submission. */
export const openMissionJournal = (root: string) =>
  openJournalFile({
    path: join(root, OWNER_FOLDER, 'autonomous-workforce.json'),
    shape: is.object({ schema: is.oneOf(AUTONOMY_SCHEMA), jobs: is.list(AutonomousMission) }),
    empty: { schema: AUTONOMY_SCHEMA, jobs: [] },
    damaged: (parseError) =>
      parseError instanceof Error ? parseError : refusal(500, 'Autonomous mission journal invalid'),
  });

export type MissionJournal = ReturnType<typeof openMissionJournal>;
