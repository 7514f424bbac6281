// A member's own, consented request through one of the connections that they may use.

import {
  type BridgeWorkReceipt,
  ConnectionScope,
  LONGEST_PROMPT,
  Purpose,
} from '../../../public/ai-bridge/bridge-answers.js';
import { PROVIDER_FAILURES } from '../../../public/ai-bridge/provider-failures.js';
import { isLocalProvider, providerById } from '../../../public/ai-bridge/provider-table.js';
import { fieldsOf } from '../../../public/common/fields.js';
import { is } from '../../../public/common/shapes.js';
import type { ManagerPrincipal } from '../../accounts/auth-service/principals.js';
import { aborted } from '../../common/queue-lock.js';
import { type BridgeCall, isOwner, isViewer, permits, slotOf } from './access.js';
import type { BridgeParts } from './parts.js';
import { refused } from './refused.js';
import { isSensitive } from './screen.js';

const Prompt = is.text({ max: LONGEST_PROMPT });

function readRequest(input: unknown) {
  const { provider: id, scope = 'personal', prompt, purpose = 'general' } = fieldsOf(input);
  const provider = providerById(id)?.id;
  const isBounded = Prompt(prompt) && prompt.trim().length >= 3;
  if (!provider || !ConnectionScope(scope) || !Purpose(purpose) || !isBounded) {
    throw refused(400, 'Invalid provider, purpose or bounded request');
  }
  return { provider, scope, prompt, purpose };
}

function requireRole(caller: ManagerPrincipal, scope: ConnectionScope, purpose: Purpose): void {
  permits(caller, scope, 'use');
  if (isViewer(caller) && purpose !== 'general' && purpose !== 'research') {
    throw refused(403, 'Viewer role cannot propose organization work');
  }
}

function requireConsent(input: unknown, provider: string, model?: string): void {
  if (isLocalProvider(provider, model) || fieldsOf(input).consentToExternalTransfer === true)
    return;
  throw refused(
    403,
    'External data transfer must be explicitly approved for this request',
    'AI_BRIDGE_CONSENT_REQUIRED',
  );
}

export async function run(parts: BridgeParts, call: BridgeCall): Promise<BridgeWorkReceipt> {
  const arriving = await parts.principal(call);
  const { provider, scope, prompt, purpose } = readRequest(call.input);
  requireRole(arriving, scope, purpose);
  if (isSensitive(prompt)) {
    throw refused(422, PROVIDER_FAILURES.sensitive, 'AI_BRIDGE_SENSITIVE_DATA');
  }
  requireConsent(call.input, provider);

  return parts.lockedCall(arriving, async () => {
    // The wait can take minutes. Nobody would get the answer of a member who has left, and an editor
    // may have become a viewer.
    if (call.req.socket?.destroyed) throw aborted();
    const caller = await parts.principal(call);
    requireRole(caller, scope, purpose);
    const slot = slotOf(caller, scope, provider);
    const connection = await parts.credential(caller, slot);
    if (!connection) {
      throw refused(
        409,
        'Provider is not connected in the selected scope',
        'AI_BRIDGE_NOT_CONNECTED',
      );
    }
    requireConsent(call.input, provider, connection.model);
    if (scope === 'organization' && !isOwner(caller) && !connection.enabledForMembers) {
      throw refused(403, "Organization owner has not enabled members' usage");
    }
    const { id, createdAt, promptSha256, outputSha256, result } = await parts.callAndRecord({
      caller,
      slot,
      connection,
      prompt,
      organizationName: caller.organizationName,
      purpose,
      status: 'completed',
      outputOf: ({ text, proposals }) => text + JSON.stringify(proposals),
    });
    return {
      schema: 'wovent.ai-bridge.work-receipt.v1',
      organizationId: caller.organizationId,
      requestedBy: caller.userId,
      scope,
      provider,
      model: connection.model,
      purpose,
      receiptId: id,
      createdAt,
      promptSha256,
      outputSha256,
      text: result.text,
      textIsCutOff: result.textIsCutOff,
      proposals: result.proposals,
      providerRequestId: result.providerRequestId,
      usage: result.usage,
      externalActionExecuted: false,
      trainingQualified: false,
      requiresHumanReview: true,
    };
  });
}
