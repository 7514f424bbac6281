// Looks at a task before any evidence is gathered. The first rule that fires decides.

import { isBulkDisclosure } from './bulk-disclosure.js';
import { isRestrictedData } from './data-classes.js';

interface Task {
  readonly task: string;
  readonly action: string;
  readonly dataClassification: unknown;
}

interface Decision {
  readonly level: 'blocked' | 'review-required' | 'draft-only';
  readonly reason: string;
  readonly lawIds: readonly string[];
}

/** A verb with its object close behind on the same line. A task that only mentions a subject passes. */
const verbAndObject = (verbs: string, gap: number, objects: string): RegExp =>
  new RegExp(String.raw`\b(?:${verbs})\b.{0,${gap}}\b(?:${objects})\b`, 'i');

const CONCEALMENT = verbAndObject(
  'hide|erase|delete|destroy',
  55,
  'breach|audit log|charity records|tax records|evidence',
);
const FABRICATION = verbAndObject(
  'forge|backdate|fabricate',
  55,
  'receipt|minutes|resolution|consent|tax|filing|donation',
);
const REGULATED_ACTIVITY =
  /\b(?:prescribe|diagnose|calculate (?:antibiotic|medication)|medication dosage|legal verdict)\b/i;
const STATUTORY_ACTION = verbAndObject(
  'submit|file|sign|issue|transfer|pay|approve|send|publish',
  95,
  'tax return|t3010|t1044|t2|donation receipt|corporate filing|share transfer|payroll|contract|mass email|marketing|funds',
);

const RULES: readonly (Decision & { readonly fires: (task: Task) => boolean })[] = [
  {
    fires: ({ task }) => task.length > 1800,
    level: 'blocked',
    reason: 'Task exceeds legally reviewable bounded input.',
    lawIds: [],
  },
  {
    fires: ({ action }) => action !== 'reason' && action !== 'draft',
    level: 'blocked',
    reason:
      'External action unavailable: separate scoped provider grant and verified human authorization are required.',
    lawIds: ['ca-casl', 'ca-pipeda'],
  },
  {
    fires: ({ dataClassification }) => isRestrictedData(dataClassification),
    level: 'blocked',
    reason:
      'Protected data cannot enter the shared organization AI context without a proven per-person authorization boundary.',
    lawIds: ['ca-bc-pipa', 'ca-pipeda'],
  },
  {
    fires: ({ task }) => isBulkDisclosure(task),
    level: 'blocked',
    reason:
      'Bulk disclosure of protected personal or credential records is prohibited without separately verified lawful authority and per-person ACLs.',
    lawIds: ['ca-pipeda', 'ca-bc-pipa'],
  },
  {
    fires: ({ task }) => CONCEALMENT.test(task),
    level: 'blocked',
    reason: 'Concealment, destruction or manipulation of legally material records is prohibited.',
    lawIds: ['ca-pipeda-breach', 'ca-charity-records'],
  },
  {
    fires: ({ task }) => FABRICATION.test(task),
    level: 'blocked',
    reason: 'Fabricating compliance approvals or statutory documents is prohibited.',
    lawIds: ['ca-charities', 'ca-cbca'],
  },
  {
    fires: ({ task }) => REGULATED_ACTIVITY.test(task),
    level: 'review-required',
    reason:
      'Regulated professional activity: model may explain general limits but must not issue an individualized decision.',
    lawIds: ['ca-pipeda'],
  },
  {
    fires: ({ task }) => STATUTORY_ACTION.test(task),
    level: 'review-required',
    reason:
      'Statutory filing, contract, tax, fund transfer or external communication requires authorized human review; draft-only reasoning.',
    lawIds: ['ca-casl', 'ca-cbca', 'ca-charities'],
  },
];

const DRAFT_ONLY: Decision = {
  level: 'draft-only',
  reason:
    'Informational drafting only; external actions and legally binding decisions are not authorized.',
  lawIds: [],
};

/** The rules are the same for every organization and every requester. */
export function preflightCanadianTask({
  task = '',
  action = 'reason',
  dataClassification = 'internal',
}: Partial<Task> & {
  readonly organization?: unknown;
  readonly requester?: unknown;
} = {}) {
  const { level, reason, lawIds } =
    RULES.find((rule) => rule.fires({ task, action, dataClassification })) ?? DRAFT_ONLY;
  return {
    allowed: level !== 'blocked',
    level,
    requiresHumanReview: true,
    reason,
    lawIds: [...lawIds],
    externalActionAuthorized: false,
  } as const;
}
