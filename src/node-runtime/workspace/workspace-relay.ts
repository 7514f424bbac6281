// The relay: members' devices leave their encrypted changes here and fetch those of the others.

import type { IncomingMessage } from 'node:http';
import { fieldsOf } from '../../public/common/fields.js';
import { isKeyText, isUuid } from '../../public/common/identifiers.js';
import type { AuthService } from '../accounts/auth-service.js';
import { sameSecret } from '../common/digests.js';
import { isEnvelope, roomProof } from '../common/envelopes.js';
import { bodyJson, json, jsonText, type RouteFamily } from '../common/http.js';
import type { WithLock } from '../common/queue-lock.js';
import { type Refusal, refusal } from '../common/refusal.js';
import {
  MOST_BATCH_ENVELOPES,
  verifyEncryptedWorkspaceBatch,
} from './workspace-ciphertext-gate.js';
import { MOST_ROOM_ENVELOPES, type WorkspaceRooms } from './workspace-rooms.js';

const PATH = /^\/api\/workspaces\/([^/]+)$/;
const PAGE_ENVELOPES = 150;

export interface WorkspaceRelayOptions
  extends Pick<AuthService, 'authorizeWorkspace' | 'currentWorkspaceEncryptionSecret'> {
  readonly rooms: WorkspaceRooms;
  readonly withLock: WithLock;
  /** Told after each push that brought something new. */
  readonly notify: (organizationId: string, total: number) => void;
  readonly now?: () => number;
}

const wrongProof = (): Refusal => refusal(403, 'Workspace access denied');

async function pushedEnvelopes(request: IncomingMessage): Promise<readonly unknown[]> {
  const { messages } = fieldsOf(await bodyJson(request));
  if (
    !Array.isArray(messages) ||
    messages.length > MOST_BATCH_ENVELOPES ||
    !messages.every((envelope) => isEnvelope(envelope, { id: 0, data: 1 }))
  ) {
    throw refusal(400, 'Invalid encrypted envelopes');
  }
  return messages;
}

export function createWorkspaceRelay(options: WorkspaceRelayOptions): RouteFamily {
  const { rooms, withLock, notify, now = Date.now } = options;

  /** One page of envelopes as the parts of a JSON text, cut from the room's own. */
  async function pull(
    organizationId: string,
    proof: string,
    wanted: number,
  ): Promise<readonly (string | Buffer)[]> {
    const room = await rooms.openRoom(organizationId);
    if (!room) return ['{"messages":[],"cursor":0}'];
    if (!sameSecret(room.proof, proof)) throw wrongProof();
    const { total } = room;
    const from = Math.trunc(Math.min(Math.max(wanted || 0, 0), total));
    const cursor = Math.min(from + PAGE_ENVELOPES, total);
    return [
      '{"messages":[',
      room.envelopesText(from, cursor),
      `],"cursor":${cursor},"total":${total}}`,
    ];
  }

  async function push(
    organizationId: string,
    proof: string,
    userId: string,
    messages: readonly unknown[],
  ): Promise<{ accepted: number; total: number }> {
    const room = await rooms.openRoom(organizationId);
    if (room && !sameSecret(room.proof, proof)) throw wrongProof();
    const organizationSecret = await options.currentWorkspaceEncryptionSecret(
      organizationId,
      userId,
    );
    // A new room keeps its proof for good: one wrong proof would lock the organization out.
    if (!room && !sameSecret(roomProof(organizationSecret), proof)) throw wrongProof();
    const { accepted } = await verifyEncryptedWorkspaceBatch({
      messages,
      existingIds: room?.ids ?? new Set(),
      organizationSecret,
    });
    const total = (room?.total ?? 0) + accepted.length;
    if (total > MOST_ROOM_ENVELOPES) throw refusal(413, 'Workspace prototype capacity exceeded');
    const verifiedReceivedAt = new Date(now()).toISOString();
    const stored = accepted.map(({ id, iv, data }) => ({
      id,
      iv,
      data,
      verifiedWriterUserId: userId,
      writerIdentityOrigin: 'authenticated-relay-v1',
      verifiedReceivedAt,
    }));
    if (!room) await rooms.writeRoom(organizationId, { proof, messages: stored });
    else if (stored.length > 0) await rooms.appendToRoom(organizationId, stored);
    if (stored.length > 0) notify(organizationId, total);
    return { accepted: stored.length, total };
  }

  return async (request, response, url) => {
    const organizationId = PATH.exec(url.pathname)?.[1];
    if (!isUuid(organizationId)) return false;
    const writing = request.method === 'POST';
    const principal = await options.authorizeWorkspace(request, organizationId, writing);
    const proof = request.headers['x-workspace-proof'];
    if (!isKeyText(proof)) throw refusal(401, 'Workspace proof required');
    if (request.method === 'GET') {
      const cursor = Number(url.searchParams.get('cursor'));
      jsonText(response, 200, ...(await pull(organizationId, proof, cursor)));
      return true;
    }
    if (!writing) throw refusal(405, 'Method not allowed');
    const messages = await pushedEnvelopes(request);
    if (!principal) throw refusal(403, 'Current organization key unavailable');
    json(
      response,
      200,
      await withLock(organizationId, () => push(organizationId, proof, principal.userId, messages)),
    );
    return true;
  };
}
