// The page's calls to the messenger's relay, with their answers checked.

import { fieldsOf, listOf } from '../../common/fields.js';
import { is, read } from '../../common/shapes.js';
import { bearer, readReply, send } from '../../ui/node-calls.js';
import type { NodeClock } from '../../ui/node-clock.js';
import { membersOf } from '../members.js';
import {
  type DeviceRegistration,
  ReceivedMessage,
  RosterDevice,
  type SignedMessengerMessage,
} from '../message-format.js';
import type { Owner } from '../surroundings.js';

/**
 * @param token gives the owner's session token, and an empty text once they have left
 * @param clock learns the relay's time from each answer
 */
export function createRelayClient({ orgId, userId }: Owner, token: () => string, clock: NodeClock) {
  const Roster = is.object({
    orgId: is.oneOf(orgId),
    viewerId: is.oneOf(userId),
    devices: is.anything,
  });
  const InboxPage = is.object({
    orgId: is.oneOf(orgId),
    cursor: is.integer({ min: 0 }),
    mark: is.text(),
    total: is.integer({ min: 0 }),
    messages: is.anything,
  });

  async function call(path: string, method = 'GET', body?: object): Promise<unknown> {
    if (token() === '') throw new Error('Registered organization sign-in required');
    const sent = send(`/api/orgs/${orgId}/${path}`, {
      method,
      headers: { 'content-type': 'application/json', ...bearer(token()) },
      body: body ? JSON.stringify(body) : null,
    });
    const response = await clock.follow(sent);
    return readReply(response, 'Messenger relay denied operation');
  }

  return {
    register: ({ deviceId, boxPublicKey, signPublicKey }: DeviceRegistration) =>
      call('messenger/devices', 'POST', { deviceId, boxPublicKey, signPublicKey }),
    revoke: (deviceId: string) => call(`messenger/devices/${deviceId}`, 'DELETE'),
    members: async () => membersOf(await call('members')),
    async roster(): Promise<readonly RosterDevice[]> {
      const answer = await call('messenger/devices');
      const { devices } = read(Roster, answer, () => new Error('Device roster identity mismatch'));
      return listOf(devices).filter(RosterDevice);
    },
    async post({ payload, signature }: SignedMessengerMessage): Promise<void> {
      const answer = await call('messenger/messages', 'POST', { payload, signature });
      if (fieldsOf(answer).accepted !== true) throw new Error('Message was not accepted');
    },
    async inbox(cursor: number, mark: string) {
      const answer = await call(`messenger/inbox?cursor=${cursor}&mark=${mark}`);
      const page = read(InboxPage, answer, () => new Error('Wrong organization encrypted inbox'));
      return { ...page, messages: listOf(page.messages).filter(ReceivedMessage) };
    },
  };
}

export type RelayClient = ReturnType<typeof createRelayClient>;
