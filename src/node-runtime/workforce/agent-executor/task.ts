// Turns what a caller asks for into the task that an employee is given.

import { hasOnlyFields } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import { cutText } from '../../../public/common/text.js';
import type { ManagerPrincipal } from '../../accounts/auth-service/principals.js';
import { demand, refusal } from '../../common/refusal.js';
import type { LoadedOrganization } from '../../workspace/organization-loader.js';
import { activeEmployee, assignmentOf } from '../employees.js';
import { requireOrderedWords, requireReadWords, wordsDigest } from '../ordered-words.js';
import { LONGEST_ANSWER, LONGEST_QUESTION } from '../reasoning.js';
import { withDraft } from '../task-text.js';
import { type PortableTask, validatePortableTask } from '../telk-portable-contract.js';

/** The most characters of an earlier step's draft that a caller may hand on. */
const LONGEST_HANDOFF = 1600;

/** What only the node's own services can add to a task. */
export interface TaskContext {
  /** A colleague's draft, for a peer review. */
  readonly reviewContext?: string;
  /** The previous step's draft, to go on from. */
  readonly handoffContext?: string;
  readonly portableTask?: PortableTask | null;
  /** When the node was asked. Meanwhile the task may have waited, or the computer slept. */
  readonly askedAt?: number;
  /** For work that has waited since it was ordered: the digest of its words at that time. */
  readonly orderedWordsSha256?: string | null | undefined;
  /** Answers with the fixed tool's own result and asks no model. */
  readonly verifiedToolOnly?: boolean;
}

export function readTaskInput(input: unknown) {
  if (
    !is.fields(input) ||
    !hasOnlyFields(input, ['employeeId', 'assignmentId', 'question', 'runTests', 'wordsSha256'])
  ) {
    throw refusal(400, 'Invalid AI task schema');
  }
  const Question = is.optional(is.text({ max: LONGEST_QUESTION }));
  return {
    employeeId: demand(isUuidInAnyCase, input.employeeId, 400, 'Invalid employee identifier'),
    question: demand(Question, input.question, 400, 'Question must be fewer than 1800 characters'),
    assignmentId: demand(
      is.optional(isUuidInAnyCase),
      input.assignmentId,
      400,
      'Invalid assignment ID',
    ),
    runTests: demand(is.optional(is.boolean), input.runTests, 400, 'Invalid test instruction'),
    /** The digest of the assignment's words, as whoever orders it has read them. */
    wordsSha256: input.wordsSha256,
  };
}

type TaskInput = ReturnType<typeof readTaskInput>;

function dispatchDigest(
  task: PortableTask,
  input: TaskInput,
  requester: ManagerPrincipal,
  now: number | undefined,
): string {
  const { digest } = validatePortableTask(task, {
    now,
    expectedOrganizationId: requester.organizationId,
    expectedEmployeeId: input.employeeId,
  });
  if (
    task.assignmentId !== input.assignmentId ||
    task.authorizedBy !== requester.userId ||
    task.scope !== 'ai.reason' ||
    task.kind !== 'reason'
  ) {
    throw refusal(403, 'Portable TELK dispatch does not match the authorized assignment');
  }
  return digest;
}

function taskText(question: string, isAssigned: boolean, context: TaskContext): string {
  const { reviewContext, handoffContext } = context;
  if (reviewContext && (!isAssigned || reviewContext.length > LONGEST_ANSWER)) {
    throw refusal(400, 'Invalid independent-review evidence');
  }
  if (handoffContext && (!isAssigned || reviewContext || handoffContext.length > LONGEST_HANDOFF)) {
    throw refusal(400, 'Invalid previous-step evidence');
  }
  if (reviewContext) return withDraft('review', question, reviewContext);
  if (handoffContext) return withDraft('handoff', question, handoffContext);
  return question;
}

/** Checks the input against the workspace as it is now. */
export function resolveTask(
  organization: LoadedOrganization,
  requester: ManagerPrincipal,
  input: TaskInput,
  context: TaskContext,
) {
  const employee = activeEmployee(organization, input.employeeId);
  if (!employee) throw refusal(403, 'AI employee does not belong to this organization');
  const assignment = assignmentOf(organization, employee.id, input.assignmentId);
  if (input.assignmentId && !assignment) {
    throw refusal(403, 'Requested assignment not granted to this employee');
  }
  const { portableTask, reviewContext, handoffContext, orderedWordsSha256, askedAt } = context;
  if (assignment) {
    requireReadWords(wordsDigest(assignment), input.wordsSha256);
    requireOrderedWords(organization, assignment, orderedWordsSha256);
  }
  const dispatchSha256 = portableTask
    ? dispatchDigest(portableTask, input, requester, askedAt)
    : null;
  const question = assignment ? assignment.values.description : input.question;
  if (typeof question !== 'string' || question.trim().length < 10) {
    throw refusal(400, 'A real question or assigned deliverable is required');
  }
  return {
    organization,
    employee,
    assignment,
    requester,
    text: cutText(taskText(question, assignment !== null, context), LONGEST_QUESTION),
    /** What was asked or assigned, without a colleague's draft. */
    question: cutText(question, LONGEST_QUESTION),
    runTests: input.runTests ?? false,
    /** Whether the text quotes another employee's draft. */
    hasDraft: Boolean(reviewContext || handoffContext),
    /** The portable task's digest. */
    dispatchSha256,
  };
}

export type Task = ReturnType<typeof resolveTask>;
