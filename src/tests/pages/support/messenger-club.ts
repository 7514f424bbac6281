// A club of three whose members write to each other, from pages and from devices without one.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Browser } from 'playwright-core';
import type { RosterDevice } from '../../../public/messenger/message-format.js';
import {
  newMessengerIdentity,
  sealMessengerMessage,
} from '../../../public/messenger/messenger-crypto.js';
import { type Person, startTeam } from '../../support/team.js';
import { openMessenger } from './messenger-window.js';

export const EMPTY_OUTBOX = 'Queued encrypted messages: 0';

export async function startMessengerClub(t: TestContext, browser: Browser) {
  const { node, orgId, people } = await startTeam(t, 'Ada Byron', 'Ben Okri', 'Cem Kaya');
  const [ada, ben, cem] = people;
  const base = `/api/orgs/${orgId}/messenger`;

  async function register({ token }: Person) {
    const identity = await newMessengerIdentity();
    const { deviceId, boxPublicKey, signPublicKey } = identity;
    await node.call('POST', base, token, { deviceId, boxPublicKey, signPublicKey });
    return identity;
  }

  return {
    node,
    orgId,
    ada,
    ben,
    cem,
    file: join(node.root, 'member-messenger-v1', `${orgId}.json`),
    open: (person: Person, options?: Parameters<typeof openMessenger>[4]) =>
      openMessenger(t, browser, node.address, person, options),
    stored: async () => (await node.call('GET', `${base}/inbox`, ada.token)).total,
    /** Enrols a device that has no page; completes with the function that revokes it. */
    async enrol(person: Person) {
      const { deviceId } = await register(person);
      return () => node.call('DELETE', `${base}/${deviceId}`, person.token);
    },
    /**
     * A device that has no page, and writes to somebody, always in the same conversation.
     *
     * @param at when it has written; now by default
     */
    async writer(person: Person, reader: Person, at?: string) {
      const identity = await register(person);
      const conversationId = randomUUID();
      return async (...texts: readonly string[]): Promise<void> => {
        const devices = (await node.call('GET', base, person.token)).devices as RosterDevice[];
        for (const text of texts) {
          const message = await sealMessengerMessage({
            organizationId: orgId,
            conversationId,
            recipientUserIds: [reader.id],
            senderUserId: person.id,
            identity,
            devices,
            text,
            ...(at === undefined ? {} : { at }),
          });
          await node.call('POST', `${base}/messages`, person.token, message);
        }
      };
    },
  };
}
