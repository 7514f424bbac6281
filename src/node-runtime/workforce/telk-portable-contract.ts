// A portable task names one authorized piece of AI work in a form that every kind of client can
// build and check alike. It grants nothing. A portable result binds it to the node's receipt.

import { randomUUID } from 'node:crypto';
import { isSha256Hex, isUuidInAnyCase } from '../../public/common/identifiers.js';
import { is } from '../../public/common/shapes.js';
import { canonicalJson } from '../common/canonical-json.js';
import { sha256Hex } from '../common/digests.js';
import { DAY_MS } from '../common/time.js';

export const TELK_TASK_SCHEMA = 'krt.telk.portable-task.v1';
export const TELK_RESULT_SCHEMA = 'krt.telk.portable-result.v1';

const USUAL_WINDOW_MS = 15 * 60 * 1000;
const LONGEST_WINDOW_MS = DAY_MS;
const CLOCK_SKEW_MS = 5 * 60 * 1000;
const ISO_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;

/** The scopes that each kind takes, and its name in a refusal. */
const KINDS = {
  reason: { scopes: ['ai.reason'], name: 'reason' },
  retrieve: { scopes: ['memory.retrieve'], name: 'retrieval' },
  propose: { scopes: ['memory.propose'], name: 'proposal' },
  verify: { scopes: ['ai.reason', 'tests.fixed'], name: 'verify' },
  'document-draft': { scopes: ['document.draft'], name: 'document' },
  'document-verify': { scopes: ['document.verify'], name: 'document verify' },
} as const;
const PLATFORMS = ['auto', 'windows', 'macos', 'linux', 'ios', 'android', 'service'] as const;
const STATES = ['review-required', 'failed', 'cancelled'] as const;

const IDS = [
  'taskId',
  'organizationId',
  'employeeId',
  'managerId',
  'assignmentId',
  'authorizedBy',
] as const;
const TASK_FIELDS = [
  'schema',
  ...IDS,
  'kind',
  'scope',
  'targetPlatform',
  'payloadSha256',
  'idempotencyKey',
  'issuedAt',
  'expiresAt',
];
const RESULT_FIELDS = [
  'schema',
  'taskId',
  'organizationId',
  'employeeId',
  'dispatchSha256',
  'nodeReceiptSha256',
  'state',
  'completedAt',
  'effectsExecuted',
];

type PortableKind = keyof typeof KINDS;
type PortableScope = (typeof KINDS)[PortableKind]['scopes'][number];
type PortablePlatform = (typeof PLATFORMS)[number];

export interface PortableTask extends Readonly<Record<(typeof IDS)[number], string>> {
  readonly schema: typeof TELK_TASK_SCHEMA;
  readonly kind: PortableKind;
  readonly scope: PortableScope;
  readonly targetPlatform: PortablePlatform;
  readonly payloadSha256: string;
  readonly idempotencyKey: string;
  readonly issuedAt: string;
  readonly expiresAt: string;
}

const isKind = is.oneOf(...(Object.keys(KINDS) as PortableKind[]));
const isScope = is.oneOf(...Object.values(KINDS).flatMap(({ scopes }) => scopes));
const isPlatform = is.oneOf(...PLATFORMS);
const isState = is.oneOf(...STATES);

const broken = (reason: string): TypeError => new TypeError(`TELK_PORTABLE_CONTRACT: ${reason}`);

function check(holds: boolean, reason: string): asserts holds {
  if (!holds) throw broken(reason);
}

const hasExactly = (
  value: unknown,
  names: readonly string[],
): value is Readonly<Record<string, unknown>> =>
  is.fields(value) &&
  Object.keys(value).length === names.length &&
  names.every((name) => Object.hasOwn(value, name));

/** The time of a text in the exact ISO form; NaN for any other, and for a day like February 30. */
function timeOf(text: unknown): number {
  const date = new Date(typeof text === 'string' && ISO_TIME.test(text) ? text : Number.NaN);
  return date.toJSON() === text ? date.getTime() : Number.NaN;
}

/** The digest of a text as it is, and of any other value's canonical JSON. */
export const portableSha256 = (value: unknown): string =>
  sha256Hex(
    typeof value === 'string'
      ? value
      : canonicalJson(value, (other) =>
          broken(typeof other === 'number' ? 'non-finite number' : 'unsupported value'),
        ),
  );

export function validatePortableTask(
  task: unknown,
  options: {
    readonly now?: number | undefined;
    readonly expectedOrganizationId?: string;
    readonly expectedEmployeeId?: string;
  } = {},
): Pick<PortableTask, 'taskId' | 'scope' | 'targetPlatform'> & { readonly digest: string } {
  const { now = Date.now(), expectedOrganizationId, expectedEmployeeId } = options;
  check(hasExactly(task, TASK_FIELDS), 'unknown or missing task fields');
  check(task.schema === TELK_TASK_SCHEMA, 'task schema mismatch');
  for (const name of IDS) check(isUuidInAnyCase(task[name]), `invalid ${name}`);
  const { kind, scope, targetPlatform } = task;
  check(isKind(kind) && isScope(scope), 'unrecognized task or scope');
  check(isPlatform(targetPlatform), 'unsupported platform');
  const { scopes, name } = KINDS[kind];
  check(is.oneOf(...scopes)(scope), `${name} capability mismatch`);
  check(isSha256Hex(task.payloadSha256) && isSha256Hex(task.idempotencyKey), 'invalid digest');
  const [issued, expires] = [timeOf(task.issuedAt), timeOf(task.expiresAt)];
  check(expires > issued && expires - issued <= LONGEST_WINDOW_MS, 'invalid task time window');
  check(now >= issued - CLOCK_SKEW_MS && now <= expires, 'expired or future task');
  const { organizationId, employeeId } = task;
  check((expectedOrganizationId ?? organizationId) === organizationId, 'cross-tenant task');
  check((expectedEmployeeId ?? employeeId) === employeeId, 'employee mismatch');
  const digest = portableSha256(task);
  return Object.freeze({ taskId: String(task.taskId), digest, scope, targetPlatform });
}

export function createPortableTask(
  order: Pick<PortableTask, Exclude<(typeof IDS)[number], 'taskId'>> &
    Partial<
      Pick<PortableTask, 'taskId' | 'kind' | 'scope' | 'targetPlatform' | 'issuedAt' | 'expiresAt'>
    > & { readonly payload: unknown },
): PortableTask {
  const { organizationId, employeeId, managerId, assignmentId, authorizedBy } = order;
  const { kind = 'reason', scope = 'ai.reason', issuedAt = new Date().toISOString() } = order;
  const payloadSha256 = portableSha256(order.payload);
  const who = { organizationId, employeeId, managerId, assignmentId };
  const task: PortableTask = {
    schema: TELK_TASK_SCHEMA,
    taskId: order.taskId ?? randomUUID(),
    ...who,
    authorizedBy,
    kind,
    scope,
    targetPlatform: order.targetPlatform ?? 'auto',
    payloadSha256,
    // Two dispatches of the same work share it, whoever authorized them and when.
    idempotencyKey: portableSha256({ ...who, kind, scope, payloadSha256 }),
    issuedAt,
    expiresAt: order.expiresAt ?? new Date(timeOf(issuedAt) + USUAL_WINDOW_MS).toJSON(),
  };
  validatePortableTask(task, { now: timeOf(issuedAt) });
  return Object.freeze(task);
}

export function createPortableResult(order: {
  readonly task: PortableTask;
  readonly nodeReceipt: object;
  readonly state?: (typeof STATES)[number];
  readonly effectsExecuted?: boolean;
  readonly completedAt?: string;
}) {
  const { task, nodeReceipt, state = 'review-required', effectsExecuted = false } = order;
  const { completedAt = new Date().toISOString() } = order;
  const { digest } = validatePortableTask(task, { now: timeOf(completedAt) });
  check(isState(state), 'invalid result state');
  check(is.fields(nodeReceipt), 'signed node receipt required');
  check(!effectsExecuted, 'external effect requires separate effect contract');
  return Object.freeze({
    schema: TELK_RESULT_SCHEMA,
    taskId: task.taskId,
    organizationId: task.organizationId,
    employeeId: task.employeeId,
    dispatchSha256: digest,
    nodeReceiptSha256: portableSha256(nodeReceipt),
    state,
    completedAt,
    effectsExecuted,
  });
}

export function validatePortableResult(result: unknown, task: PortableTask, now?: number): true {
  check(
    hasExactly(result, RESULT_FIELDS) && result.schema === TELK_RESULT_SCHEMA,
    'invalid portable result fields',
  );
  const { digest } = validatePortableTask(task, { now });
  check(
    result.taskId === task.taskId &&
      result.organizationId === task.organizationId &&
      result.employeeId === task.employeeId &&
      result.dispatchSha256 === digest &&
      isSha256Hex(result.nodeReceiptSha256) &&
      result.effectsExecuted === false &&
      isState(result.state) &&
      Number.isFinite(timeOf(result.completedAt)),
    'result does not bind dispatch',
  );
  return true;
}
