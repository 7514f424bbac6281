// The one way in which a text leaves for a provider: the call is made and then entered in the
// ledger. It must run inside `lockedCall`.

import { randomUUID } from 'node:crypto';
import type { Purpose } from '../../../public/ai-bridge/bridge-answers.js';
import type { ManagerPrincipal } from '../../accounts/auth-service/principals.js';
import { sha256Hex } from '../../common/digests.js';
import { NODE_STOPPING } from '../../common/lifecycle.js';
import { isRefusal } from '../../common/refusal.js';
import {
  invokeExternalModel,
  type ProviderCall,
  type ProviderCallResult,
} from '../ai-bridge-providers.js';
import type { Access } from './access.js';
import type { ProviderConnection, Slot } from './credentials.js';
import { createLedgers } from './ledger.js';
import { refused } from './refused.js';

interface Order {
  readonly caller: ManagerPrincipal;
  readonly slot: Slot;
  readonly connection: ProviderConnection;
  readonly prompt: string;
  readonly organizationName: string;
  readonly purpose: Purpose;
  /** The ledger's word for a success. */
  readonly status: 'completed' | 'review-required';
  /** The text whose digest the ledger keeps. What it throws makes the call a failed one. */
  readonly outputOf: (result: ProviderCallResult) => string;
}

interface RecordingOptions extends Pick<ProviderCall, 'fetchImpl' | 'environment'> {
  readonly root: string;
  readonly access: Access;
  readonly clock: () => Date;
  /** Fires when the node stops. */
  readonly signal: AbortSignal;
}

export function createRecordedCall({ root, access, clock, ...transport }: RecordingOptions) {
  const ledgers = createLedgers(root);

  return async ({ caller, slot, connection, status, outputOf, ...question }: Order) => {
    const organizationKey = await access.organizationKey(caller);
    await ledgers.check(slot);
    if (transport.signal.aborted) throw refused(503, 'The node is stopping', NODE_STOPPING);

    const id = randomUUID();
    const createdAt = clock().toISOString();
    const promptSha256 = sha256Hex(question.prompt);
    const begun = { id, date: createdAt.slice(0, 10), actor: caller.userId, promptSha256 };
    const record = (outcome: { readonly status: string; readonly outputSha256: string }) =>
      ledgers.append(slot, organizationKey, { ...begun, ...outcome, at: clock().toISOString() });

    const { model, apiKey: key } = connection;
    const call = { provider: slot.provider, model, key, ...question, ...transport };
    const { result, outputSha256 } = await invokeExternalModel(call)
      .then((answered) => ({ result: answered, outputSha256: sha256Hex(outputOf(answered)) }))
      .catch(async (error: unknown) => {
        await record({ status: (isRefusal(error) && error.code) || 'failed', outputSha256: '' });
        throw error;
      });
    await record({ status, outputSha256 });
    return { id, createdAt, promptSha256, outputSha256, result };
  };
}

export type CallAndRecord = ReturnType<typeof createRecordedCall>;
