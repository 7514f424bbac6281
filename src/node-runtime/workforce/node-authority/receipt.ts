// The receipt that the node signs. Its JSON text is what is signed and hashed, so the order of its
// fields is part of the format.

import { sign, verify } from 'node:crypto';
import { fieldsOf } from '../../../public/common/fields.js';
import { cutText, textOf } from '../../../public/common/text.js';
import { sha256Hex } from '../../common/digests.js';
import { refusal } from '../../common/refusal.js';
import type { NodeIdentity } from './identity.js';
import type { JobOutcome, NodeJob } from './journal.js';

export const RECEIPT_SCHEMA = 'wovent.local-software-node-receipt.v1';

/** What became of the work: its result, or what it threw. */
export type JobEnd = { readonly result: object } | { readonly error: unknown };

/** The digest of a value's JSON text, with its keys in the order in which it was built. */
export const resultDigest = (result: object): string => sha256Hex(JSON.stringify(result));

function outcomeOf({ mode }: NodeJob, end: JobEnd): JobOutcome {
  if ('error' in end) return 'failed';
  const { internalConfirmed, externalActionsExecuted } = fieldsOf(end.result);
  return mode === 'calendar-confirm' &&
    internalConfirmed === true &&
    externalActionsExecuted === false
    ? 'completed-internal'
    : 'review-required';
}

const failureOf = (error: unknown) => ({
  error: cutText(textOf(fieldsOf(error).message) || 'Worker failed', 180),
});

export function isSignedBy({ publicKey }: NodeIdentity, text: string, signature: string): boolean {
  const bytes = Buffer.from(signature, 'base64url');
  // The base64 decoder skips characters that it does not know, so a changed text could give the
  // same bytes.
  return (
    bytes.toString('base64url') === signature && verify(null, Buffer.from(text), publicKey, bytes)
  );
}

export function signReceipt(node: NodeIdentity, job: NodeJob, end: JobEnd, finishedAt: string) {
  const result = 'result' in end ? end.result : failureOf(end.error);
  const receipt = {
    schema: RECEIPT_SCHEMA,
    nodeId: node.nodeId,
    nodeFingerprint: node.fingerprint,
    organizationId: job.organizationId,
    employeeId: job.employeeId,
    grantId: job.grantId,
    taskId: job.id,
    requestedBy: job.requestedBy,
    mode: job.mode,
    taskSha256: job.taskSha256,
    resultSha256: resultDigest(result),
    outcome: outcomeOf(job, end),
    finishedAt,
    externalActionsExecuted: false,
    localEffectsExecuted: fieldsOf(result).effectsExecuted === true,
    hardwareAttested: false,
    remoteEnrolled: false,
  } as const;
  const text = JSON.stringify(receipt);
  const signature = sign(null, Buffer.from(text), node.privateKey).toString('base64url');
  if (!isSignedBy(node, text, signature)) {
    throw refusal(500, 'Node receipt signature self-verification failed');
  }
  return {
    receipt,
    signature,
    publicKeySpki: node.publicKeySpki,
    verifiedAtSource: true,
    signatureAlgorithm: 'Ed25519',
    hardwareAttested: false,
  } as const;
}

export type SignedNodeReceipt = ReturnType<typeof signReceipt>;
export type NodeReceipt = SignedNodeReceipt['receipt'];
