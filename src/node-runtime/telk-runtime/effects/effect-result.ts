// The record of one completed document effect. It binds the portable task, the tool's receipt and
// the node's signed receipt by their digests; it grants nothing and has no signature of its own.

import { is } from '../../../public/common/shapes.js';
import { refusalsOf } from '../../common/refusal.js';
import { documentEffectOf } from '../../telk-specialist-tools/specialist-tool-router/catalog.js';
import { RECEIPT_SCHEMA } from '../../workforce/node-authority/receipt.js';
import {
  type PortableTask,
  portableSha256,
  validatePortableTask,
} from '../../workforce/telk-portable-contract.js';

export const TELK_EFFECT_SCHEMA = 'krt.telk.portable-effect-result.v1';

const refuse = refusalsOf('TELK_EFFECT');

const isTime = (value: unknown): value is string =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value));

export function createTELKEffectResult(order: {
  readonly task: PortableTask;
  readonly toolReceipt: unknown;
  /** The signed receipt with its signature and the fields beside them. */
  readonly nodeReceipt: unknown;
  readonly completedAt?: string;
}) {
  const { task, toolReceipt, nodeReceipt, completedAt = new Date().toISOString() } = order;
  const { digest } = validatePortableTask(task, { now: Date.parse(completedAt) });
  const effect = documentEffectOf(task.scope);
  if (!effect) throw refuse(403, 'unsupported typed effect capability');
  const { taskId, organizationId, employeeId } = task;
  const { executed } = effect;
  const ids = { organizationId: is.oneOf(organizationId), employeeId: is.oneOf(employeeId) };

  const ToolReceipt = is.object({
    schema: is.oneOf(effect.receiptSchema),
    effect: is.oneOf(effect.toolEffect),
    effectsExecuted: is.oneOf(executed),
    ...ids,
  });
  const Written = is.object({
    taskId: is.oneOf(taskId),
    ownerApprovalRequired: is.oneOf(true),
    documentId: is.text(),
    encryptedSha256: is.digest,
  });
  if (!ToolReceipt(toolReceipt) || (executed && !Written(toolReceipt))) {
    throw refuse(403, 'tool effect receipt does not match authorized task');
  }
  const Signed = is.object({
    receipt: is.object({
      schema: is.oneOf(RECEIPT_SCHEMA),
      localEffectsExecuted: is.oneOf(executed),
      ...ids,
    }),
    signature: is.text(),
  });
  if (!Signed(nodeReceipt)) throw refuse(403, 'independent signed host effect receipt missing');

  return Object.freeze({
    schema: TELK_EFFECT_SCHEMA,
    taskId,
    organizationId,
    employeeId,
    capability: effect.capability,
    dispatchSha256: digest,
    toolReceiptSha256: portableSha256(toolReceipt),
    signedNodeReceiptSha256: portableSha256(nodeReceipt),
    effectsExecuted: executed,
    ownerApprovalStillRequired: executed,
    state: effect.state,
    completedAt,
  });
}

export type EffectResult = ReturnType<typeof createTELKEffectResult>;

/** The receipts do not travel with a result, so their digests are checked for their form only. */
export function validateTELKEffectResult(
  result: unknown,
  task: PortableTask,
  { now }: { readonly now?: number } = {},
): true {
  const { digest } = validatePortableTask(task, { now });
  const effect = documentEffectOf(task.scope);
  const Bound = is.exact({
    schema: is.oneOf(TELK_EFFECT_SCHEMA),
    taskId: is.oneOf(task.taskId),
    organizationId: is.oneOf(task.organizationId),
    employeeId: is.oneOf(task.employeeId),
    capability: is.oneOf(task.scope),
    dispatchSha256: is.oneOf(digest),
    toolReceiptSha256: is.digest,
    signedNodeReceiptSha256: is.digest,
    effectsExecuted: is.oneOf(effect?.executed),
    ownerApprovalStillRequired: is.oneOf(effect?.executed),
    state: is.oneOf(effect?.state),
    completedAt: isTime,
  });
  if (!effect || !Bound(result)) throw refuse(403, 'portable effect result binding mismatch');
  return true;
}
