// An organization in a data folder, with the services that read and write its room.
import { randomUUID } from 'node:crypto';
import { type AuthService, createAuthService } from '../../node-runtime/accounts/auth-service.js';
import { roomProof, sealOperation } from '../../node-runtime/common/envelopes.js';
import { createQueueLock } from '../../node-runtime/common/queue-lock.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import { createRoomWriter } from '../../node-runtime/workspace/room-writer.js';
import {
  createWorkspaceRooms,
  RELAY_ORIGIN,
} from '../../node-runtime/workspace/workspace-rooms.js';
import type { WorkspaceOperation } from '../../public/log/core.js';

/** A room that is nearly full, and still takes what a measurement adds. */
export const ROOM_ENVELOPES = 29_000;

/** A registered user with an organization of their own. */
export async function foundOrganization(accounts: AuthService) {
  const post = (path: string, headers: object, body: object): Promise<unknown> =>
    accounts.handle(
      { method: 'POST', headers: { ...headers } },
      new URL(path, 'http://node'),
      body,
    );
  const person = { email: 'a@example.org', password: randomUUID(), displayName: 'Ada Byron' };
  const { token, user } = (await post('/api/auth/register', {}, person)) as {
    readonly token: string;
    readonly user: { readonly id: string };
  };
  const headers = { authorization: `Bearer ${token}` };
  const { organization } = (await post('/api/orgs', headers, { name: 'Fair' })) as {
    readonly organization: { readonly id: string; readonly secret: string };
  };
  const { id, secret } = organization;
  return { token, userId: user.id, organizationId: id, secret };
}

/** With `receivedAt` every envelope carries the relay's stamp, as if the founder had pushed it then. */
export async function sampleOrganization(
  root: string,
  log: readonly WorkspaceOperation[],
  receivedAt?: string,
) {
  const accounts = createAuthService(root);
  const { secret, ...founded } = await foundOrganization(accounts);
  const key = Buffer.from(secret, 'base64url');
  const stamp = receivedAt && {
    verifiedWriterUserId: founded.userId,
    writerIdentityOrigin: RELAY_ORIGIN,
    verifiedReceivedAt: receivedAt,
  };
  const stored = (operation: WorkspaceOperation) =>
    Object.assign(sealOperation(key, operation), stamp);
  const rooms = createWorkspaceRooms(root);
  await rooms.writeRoom(founded.organizationId, {
    proof: roomProof(key),
    messages: log.map(stored),
  });
  const loadOrganization = createOrganizationLoader({ root, rooms });
  const withLock = createQueueLock();
  const writeToRoom = createRoomWriter({ rooms, loadOrganization, withLock });
  return { ...founded, accounts, key, stored, rooms, loadOrganization, withLock, writeToRoom };
}
