// Whether the messenger's relay stays as fast when an organization's file is nearly full.
import { randomUUID } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createMessengerStore } from '../../node-runtime/messenger/member-messenger.js';
import type { StoredMessage } from '../../public/messenger/message-format.js';
import {
  newMessengerIdentity,
  sealMessengerMessage,
} from '../../public/messenger/messenger-crypto.js';
import { rewrite } from './plain-rewrite.js';
import { compareTimes, type Row } from './row.js';
import { sampleMember } from './sample-members.js';

const PARTICIPANTS = 8;
const POLLS = 500;
const POSTS = 16;

/** A relay whose one organization holds so many messages of eight envelopes. */
async function relayWith(root: string, count: number) {
  const sender = sampleMember(PARTICIPANTS);
  const { organizationId, userId: senderUserId, activeMemberIds } = sender;
  const relay = createMessengerStore({ root, authorize: async () => sender });
  const identity = await newMessengerIdentity();
  for (const userId of activeMemberIds) {
    const { deviceId, boxPublicKey, signPublicKey } =
      userId === senderUserId ? identity : await newMessengerIdentity();
    await relay.registerDevice({ ...sender, userId }, { deviceId, boxPublicKey, signPublicKey });
  }
  const { devices } = await relay.roster(sender);
  const seal = () =>
    sealMessengerMessage({
      organizationId,
      conversationId: randomUUID(),
      recipientUserIds: activeMemberIds.slice(1),
      senderUserId,
      identity,
      devices,
      text: 'Who can bring the trailer on Saturday? We load the boats at seven and leave by half past.',
    });

  await relay.accept(sender, await seal());
  const file = join(root, 'member-messenger-v1', `${organizationId}.json`);
  const stored = JSON.parse(await readFile(file, 'utf8')) as {
    readonly messages: readonly [StoredMessage];
  };
  const [sample] = stored.messages;
  const messages = Array.from({ length: count }, () => ({
    ...sample,
    payload: { ...sample.payload, id: randomUUID() },
  }));
  await writeFile(file, JSON.stringify({ ...stored, messages }));
  return {
    file,
    seal,
    post: (message: unknown) => relay.accept(sender, message),
    async poll(): Promise<void> {
      for (let poll = 0; poll < POLLS; poll += 1) {
        await relay.roster(sender);
        await relay.inbox(sender, count);
      }
    },
  };
}

export async function* messengerRows(root: string): AsyncGenerator<Row> {
  const [full, young] = [await relayWith(root, 3900), await relayWith(root, 10)];
  yield {
    title: 'roster and empty inbox page at 3900 messages / at 10',
    ratio: await compareTimes({ run: full.poll }, { run: young.poll }),
    limit: 2,
  };

  const bytes = await readFile(full.file);
  const sealed = await Promise.all(Array.from({ length: POSTS }, full.seal));
  yield {
    title: 'a message posted at 3900 / a rewrite of the same bytes, also flushed to disk',
    ratio: await compareTimes(
      { prepare: () => sealed.pop(), run: full.post },
      { run: () => rewrite(join(root, 'plain'), bytes) },
    ),
    limit: 0.7,
  };
}
