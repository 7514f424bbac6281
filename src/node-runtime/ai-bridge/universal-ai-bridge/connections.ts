// Listing, storing and removing connections. No answer carries a credential.

import { randomUUID } from 'node:crypto';
import { dirname, join } from 'node:path';
import {
  ConnectionScope,
  type ConnectionsAnswer,
  type DamagedConnection,
  type ListedConnection,
} from '../../../public/ai-bridge/bridge-answers.js';
import {
  isLocalProvider,
  type Provider,
  providerById,
  UNIVERSAL_AI_PROVIDERS,
} from '../../../public/ai-bridge/provider-table.js';
import { fieldsOf } from '../../../public/common/fields.js';
import { is, read } from '../../../public/common/shapes.js';
import { fileIdentity, flushFolder, removeFile, replaceFile } from '../../common/files.js';
import { isRefusal } from '../../common/refusal.js';
import { ApiKey, ModelId } from '../ai-bridge-providers.js';
import { type BridgeCall, isOwner, isViewer, permits, slotOf } from './access.js';
import { sealConnection, slotPath } from './credentials.js';
import type { BridgeParts } from './parts.js';
import { refused } from './refused.js';

function readCredential({ authMode }: Provider, apiKey: unknown): string {
  if (authMode !== 'local') {
    return read(ApiKey, apiKey, () => refused(400, 'Provider API credential required'));
  }
  if (apiKey) throw refused(400, 'Ollama must not receive a remote credential');
  return '';
}

function readPermissions(scope: ConnectionScope, input: unknown) {
  const { enabledForMembers = false, allowVeskDelegation = false } = fieldsOf(input);
  if (!is.boolean(enabledForMembers) || !is.boolean(allowVeskDelegation)) {
    throw refused(
      400,
      'Organization connection permissions must be true or false',
      'AI_BRIDGE_INVALID_PERMISSIONS',
    );
  }
  if (scope !== 'organization' && (enabledForMembers || allowVeskDelegation)) {
    throw refused(
      400,
      'Organization sharing and VESK delegation require Organization-provided API connection scope',
      'AI_BRIDGE_ORGANIZATION_SCOPE_REQUIRED',
    );
  }
  return { enabledForMembers, allowVeskDelegation };
}

export function createConnections(parts: BridgeParts) {
  const { root, clock, lockedChange, principal, organizationKey, findConnection } = parts;

  async function status(call: BridgeCall): Promise<ConnectionsAnswer> {
    const caller = await principal(call);
    const scopes: ConnectionScope[] = isViewer(caller)
      ? ['personal']
      : ['personal', 'organization'];
    const connected: ListedConnection[] = [];
    const damaged: DamagedConnection[] = [];
    for (const { id: provider } of UNIVERSAL_AI_PROVIDERS) {
      for (const scope of scopes) {
        const connection = await findConnection(caller, slotOf(caller, scope, provider));
        if (!connection) continue;
        const isCommon = scope === 'organization';
        if (isRefusal(connection)) {
          if (!isCommon || isOwner(caller)) damaged.push({ provider, scope });
          continue;
        }
        const enabledForMembers = isCommon && connection.enabledForMembers === true;
        if (isCommon && !enabledForMembers && !isOwner(caller)) continue;
        connected.push({
          provider,
          scope,
          model: connection.model,
          addedAt: connection.addedAt,
          enabledForMembers,
          allowVeskDelegation: isCommon && connection.allowVeskDelegation === true,
          requiresExternalApproval: !isLocalProvider(provider, connection.model),
        });
      }
    }
    return {
      schema: 'wovent.universal-ai.connections.v1',
      organizationId: caller.organizationId,
      providers: UNIVERSAL_AI_PROVIDERS,
      connected,
      identityMode: 'Wovent authenticated account only',
      externalPlanOAuthAvailable: false,
      notice:
        'ChatGPT consumer-plan sign-in requires separate registered OAuth approval. Connecting an API key does not share a consumer plan.',
      credentialsNeverReturned: true,
      damaged,
    };
  }

  async function connect(call: BridgeCall) {
    const caller = await principal(call);
    const { provider: id, scope = 'personal', model, apiKey, consent } = fieldsOf(call.input);
    const provider = providerById(id);
    if (!provider?.available || !ConnectionScope(scope) || consent !== true) {
      throw refused(400, 'Unsupported provider or explicit consent missing');
    }
    permits(caller, scope, 'write');
    if (!ModelId(model)) throw refused(400, 'Valid provider model ID required');
    const connection = {
      provider: provider.id,
      scope,
      model,
      apiKey: readCredential(provider, apiKey),
      ...readPermissions(scope, call.input),
      addedAt: clock().toISOString(),
      addedBy: caller.userId,
    };
    const slot = slotOf(caller, scope, provider.id);
    const path = join(root, slotPath(slot));
    const key = await organizationKey(caller);
    await lockedChange(caller, () =>
      replaceFile(path, sealConnection(key, slot, connection), `${path}.${randomUUID()}.tmp`),
    );
    return {
      connected: true,
      provider: provider.id,
      scope,
      model,
      credentialProtected: true,
      allowedForMembers: connection.enabledForMembers,
      allowVeskDelegation: connection.allowVeskDelegation,
      externalActionsAuthorized: false,
    } as const;
  }

  /** Opens nothing, so it also removes a connection that no longer opens. The ledgers stay. */
  async function disconnect(call: BridgeCall) {
    const caller = await principal(call);
    const { provider: id, scope = 'personal' } = fieldsOf(call.input);
    const provider = providerById(id)?.id;
    if (!provider || !ConnectionScope(scope)) throw refused(400, 'Invalid provider scope');
    permits(caller, scope, 'write');
    const path = join(root, slotPath(slotOf(caller, scope, provider)));
    await lockedChange(caller, async () => {
      if ((await fileIdentity(path)) === null) return;
      await removeFile(path);
      // Without this, a power cut could bring back a connection that the owner has removed.
      await flushFolder(dirname(path));
    });
    return { disconnected: true, provider, scope } as const;
  }

  return { status, connect, disconnect };
}
