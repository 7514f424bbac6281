// What every service stands on: the accounts, the rooms with their lock, and the live channels.

import type { Server } from 'node:http';
import { createAuthService } from '../node-runtime/accounts/auth-service.js';
import { createOwnerLocalRule } from '../node-runtime/common/http.js';
import type { Lifecycle } from '../node-runtime/common/lifecycle.js';
import { createQueueLock } from '../node-runtime/common/queue-lock.js';
import { type Environment, readSetting } from '../node-runtime/common/settings.js';
import { attachMeetingSignaling } from '../node-runtime/messenger/meeting-signaling.js';
import { attachNodeTransfer } from '../node-runtime/workspace/node-transfer.js';
import { createOrganizationLoader } from '../node-runtime/workspace/organization-loader.js';
import { attachRealtime } from '../node-runtime/workspace/realtime.js';
import { createRoomWriter } from '../node-runtime/workspace/room-writer.js';
import { createWorkspaceRooms } from '../node-runtime/workspace/workspace-rooms.js';

export function assembleCore(
  root: string,
  environment: Environment,
  server: Server,
  { onClose }: Lifecycle,
) {
  const ownerLocal = createOwnerLocalRule(readSetting('HOST', environment), environment);
  const accounts = createAuthService(root, { environment });
  const rooms = createWorkspaceRooms(root);
  const withLock = createQueueLock();
  const loadOrganization = createOrganizationLoader({ root, rooms });
  /** What the timers ask of every organization concerns its AI employees alone. */
  const loadWorkforce = createOrganizationLoader({
    root,
    rooms,
    types: new Set(['ai-employee', 'ai-training', 'ai-assignment']),
  });

  const realtime = attachRealtime(server, { ...accounts, roomState: rooms.roomState, environment });
  const transfer = attachNodeTransfer(server, accounts);
  const meetings = attachMeetingSignaling(server, {
    authorize: accounts.authorizeMeeting,
    environment,
  });
  onClose(() => Promise.all([realtime.close(), transfer.close(), meetings.close()]));
  const { notify } = realtime;

  return {
    root,
    environment,
    ownerLocal,
    accounts,
    rooms,
    withLock,
    notify,
    loadOrganization,
    loadWorkforce,
    writeToRoom: createRoomWriter({ rooms, loadOrganization, withLock, notify }),
  };
}

export type Core = ReturnType<typeof assembleCore>;
