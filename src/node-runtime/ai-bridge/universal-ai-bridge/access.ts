// Who calls, what they may do with a scope, and the connections that are theirs to open.

import { join } from 'node:path';
import type { ConnectionScope } from '../../../public/ai-bridge/bridge-answers.js';
import type { ProviderId } from '../../../public/ai-bridge/provider-table.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { isRole } from '../../../public/common/roles.js';
import { is } from '../../../public/common/shapes.js';
import { parseJson } from '../../../public/common/text.js';
import type { CallerRequest, ManagerPrincipal } from '../../accounts/auth-service/principals.js';
import { ORGANIZATION_KEY_BYTES } from '../../common/envelopes.js';
import { readTextFile } from '../../common/files.js';
import { isRefusal, type Refusal } from '../../common/refusal.js';
import { openConnection, type ProviderConnection, type Slot, slotPath } from './credentials.js';
import { refused } from './refused.js';

export interface AccessOptions {
  readonly root: string;
  readonly authorize: (request: CallerRequest, organizationId: string) => Promise<ManagerPrincipal>;
  readonly organizationSecret: (organizationId: string, userId: string) => Promise<Uint8Array>;
}

/** A member's call; `input` is its body, unchecked. */
export interface BridgeCall {
  readonly req: CallerRequest;
  readonly org: string;
  readonly input?: unknown;
}

export const isOwner = ({ organizationRole }: ManagerPrincipal): boolean =>
  organizationRole === 'owner';

export const isViewer = ({ organizationRole }: ManagerPrincipal): boolean =>
  organizationRole === 'viewer';

export function permits(caller: ManagerPrincipal, scope: ConnectionScope, to: 'use' | 'write') {
  if (scope === 'personal') return;
  if (to === 'write' && !isOwner(caller)) {
    throw refused(403, 'Only the organization owner may configure shared provider credentials');
  }
  if (isViewer(caller)) {
    throw refused(403, 'Organization AI usage requires a contributing member role');
  }
}

export const slotOf = (
  { organizationId, userId }: ManagerPrincipal,
  scope: ConnectionScope,
  provider: ProviderId,
): Slot => ({
  organizationId,
  scope,
  subject: scope === 'personal' ? userId : organizationId,
  provider,
});

const unreadable = (): Refusal => refused(409, 'Provider connection record unreadable');

export function createAccess({ root, authorize, organizationSecret }: AccessOptions) {
  async function principal({ req, org }: BridgeCall): Promise<ManagerPrincipal> {
    if (!isUuidInAnyCase(org)) throw refused(400, 'Invalid organization ID');
    const caller = await authorize(req, org);
    const Member = is.object({
      organizationId: is.oneOf(org),
      userId: isUuidInAnyCase,
      organizationRole: isRole,
    });
    if (!Member(caller)) throw refused(403, 'Current membership required');
    return caller;
  }

  async function organizationKey({ organizationId, userId }: ManagerPrincipal) {
    const key = await organizationSecret(organizationId, userId);
    if (!(key instanceof Uint8Array) || key.length !== ORGANIZATION_KEY_BYTES) {
      throw refused(503, 'Organization encryption secret unavailable');
    }
    return key;
  }

  /**
   * The connection that is stored in a slot, null when there is none, or a refusal that says why it
   * can't be opened. It throws only when the file or the key can't be read.
   */
  async function findConnection(
    caller: ManagerPrincipal,
    slot: Slot,
  ): Promise<ProviderConnection | Refusal | null> {
    const text = await readTextFile(join(root, slotPath(slot))).catch(() => {
      throw unreadable();
    });
    if (text === null) return null;
    const envelope = parseJson(text);
    if (envelope === undefined) return unreadable();
    return openConnection(await organizationKey(caller), slot, envelope);
  }

  /** The connection that is stored in a slot, or null. Refuses a damaged one. */
  async function credential(
    caller: ManagerPrincipal,
    slot: Slot,
  ): Promise<ProviderConnection | null> {
    const found = await findConnection(caller, slot);
    if (isRefusal(found)) throw found;
    return found;
  }

  return { principal, organizationKey, findConnection, credential };
}

export type Access = ReturnType<typeof createAccess>;
