// The relay's rules. Every check that can refuse comes before an operation's single write.

import { join } from 'node:path';
import { isUuid } from '../../../public/common/identifiers.js';
import {
  INBOX_PAGE,
  type MessengerPayload,
  MOST_OWN_DEVICES,
  MOST_STORED_MESSAGES,
  REFUSED,
} from '../../../public/messenger/message-format.js';
import { isSignedBy } from '../../../public/messenger/messenger-crypto.js';
import type { CallerRequest, VaultPrincipal } from '../../accounts/auth-service/principals.js';
import { createQueueLock } from '../../common/queue-lock.js';
import { createRecentlyUsed } from '../../common/recently-used.js';
import { refusal } from '../../common/refusal.js';
import { isoTime } from '../../common/time.js';
import { registrationOf, signedMessageOf } from './bodies.js';
import {
  type MessengerDevice,
  type MessengerState,
  messageAt,
  openStoreFile,
  rememberSummaries,
  type StoreFile,
  withMessage,
} from './store-file.js';

const FOLDER = 'member-messenger-v1';
const MEMORY_BYTES = 64 * 1024 * 1024;

interface MessengerStoreOptions {
  readonly root: string;
  readonly authorize: (request: CallerRequest, organizationId: string) => Promise<VaultPrincipal>;
  /** Called after each new message. */
  readonly notify?: (organizationId: string) => void;
  readonly now?: () => number;
  /** How much memory the parsed files of all organizations may take together. */
  readonly memoryBytes?: number;
}

const sameJson = (left: unknown, right: unknown): boolean =>
  JSON.stringify(left) === JSON.stringify(right);

const activeDevices = ({ devices }: Pick<MessengerState, 'devices'>, userIds: readonly string[]) =>
  devices.filter(({ userId, revokedAt }) => revokedAt === undefined && userIds.includes(userId));

const publicPart = ({ deviceId, userId, boxPublicKey, signPublicKey }: MessengerDevice) => ({
  deviceId,
  userId,
  boxPublicKey,
  signPublicKey,
});

/** Identifies what stands before a cursor. */
const markOf = ({ headings }: MessengerState, cursor: number): string =>
  headings[cursor - 1]?.mark ?? '';

/** The device that sent a payload, provided that every participant's device gets its envelope. */
function sendingDevice(state: MessengerState, senderId: string, payload: MessengerPayload) {
  const { recipientUserIds, senderDeviceId, envelopes } = payload;
  const devices = activeDevices(state, [senderId, ...recipientUserIds]);
  const sender = devices.find(
    ({ deviceId, userId }) => deviceId === senderDeviceId && userId === senderId,
  );
  if (!sender) throw refusal(403, REFUSED.senderNotEnrolled);
  if (!recipientUserIds.every((recipient) => devices.some(({ userId }) => userId === recipient))) {
    throw refusal(409, REFUSED.recipientWithoutDevice);
  }
  const owners = new Map(
    envelopes.map(({ deviceId, recipientUserId }) => [deviceId, recipientUserId]),
  );
  if (
    owners.size !== devices.length ||
    devices.some(({ deviceId, userId }) => owners.get(deviceId) !== userId)
  ) {
    throw refusal(409, REFUSED.staleEnvelopes);
  }
  return sender;
}

export function createMessengerStore(options: MessengerStoreOptions) {
  const { root, authorize, notify, now = Date.now, memoryBytes = MEMORY_BYTES } = options;
  const withLock = createQueueLock();
  const files = createRecentlyUsed<StoreFile>(memoryBytes, (file) => file.bytes());

  const instant = (): string => isoTime(now());

  const pathOf = (organizationId: string): string => join(root, FOLDER, `${organizationId}.json`);

  function fileOf(organizationId: string): StoreFile {
    const file = files.get(organizationId) ?? openStoreFile(pathOf(organizationId), organizationId);
    return files.keep(organizationId, file);
  }

  async function open(organizationId: string) {
    const file = fileOf(organizationId);
    const state = await file.read();
    // Only now it is known how much memory the file takes, and which others have to go for it.
    files.keep(organizationId, file);
    return { state, write: file.write };
  }

  const summaryOf = rememberSummaries(pathOf, async (id) => (await open(id)).state);

  const changing = <Result>(
    organizationId: string,
    change: (state: MessengerState, write: StoreFile['write']) => Promise<Result>,
  ): Promise<Result> =>
    withLock(organizationId, async () => {
      const { state, write } = await open(organizationId);
      return change(state, write);
    });

  return {
    /** Checks who calls. Every other method takes the principal that this gives. */
    async admit(request: CallerRequest, organizationId: string): Promise<VaultPrincipal> {
      if (!isUuid(organizationId)) throw refusal(400, 'Invalid messaging organization');
      const caller = await authorize(request, organizationId);
      if (caller.organizationId !== organizationId || !isUuid(caller.userId)) {
        throw refusal(403, 'Not a member of this organization');
      }
      if (!caller.activeMemberIds.includes(caller.userId)) {
        throw refusal(403, 'Removed organization member');
      }
      return caller;
    },

    async roster({ organizationId, userId, activeMemberIds }: VaultPrincipal) {
      const devices = activeDevices(await summaryOf(organizationId), activeMemberIds);
      return {
        schema: 'wovent.messenger.devices.v1',
        orgId: organizationId,
        viewerId: userId,
        devices: devices.map((device) =>
          Object.assign(publicPart(device), { registeredAt: device.registeredAt }),
        ),
      };
    },

    async registerDevice({ organizationId, userId }: VaultPrincipal, body: unknown) {
      const device = await registrationOf(body);
      const { deviceId } = device;
      return changing(organizationId, async (state, write) => {
        const own = activeDevices(state, [userId]);
        const known = state.devices.find((other) => other.deviceId === deviceId);
        if (known) {
          const same =
            own.includes(known) &&
            sameJson(known.boxPublicKey, device.boxPublicKey) &&
            sameJson(known.signPublicKey, device.signPublicKey);
          if (!same) throw refusal(409, REFUSED.deviceBound);
          return { ok: true, deviceId, registeredAt: known.registeredAt, alreadyRegistered: true };
        }
        if (own.length >= MOST_OWN_DEVICES) throw refusal(409, REFUSED.deviceLimit);
        const added = { ...device, userId, registeredAt: instant() };
        await write({ ...state, devices: [...state.devices, added] });
        return { ok: true, deviceId, alreadyRegistered: false };
      });
    },

    revokeDevice: ({ organizationId, userId }: VaultPrincipal, deviceId: string) =>
      changing(organizationId, async (state, write) => {
        const index = state.devices.findIndex((device) => device.deviceId === deviceId);
        const device = state.devices[index];
        if (device?.userId !== userId) throw refusal(403, 'This device is not yours');
        if (device.revokedAt === undefined) {
          await write({
            ...state,
            devices: state.devices.with(index, { ...device, revokedAt: instant() }),
          });
        }
        return { ok: true, deviceId };
      }),

    /**
     * The caller's share of the next stored messages; others' messages advance the cursor too. After a
     * restore, other messages may stand where this caller has read already. Whoever gives the `mark`
     * that came with the cursor then gets none, and is sent back to the start.
     */
    async inbox({ organizationId, userId }: VaultPrincipal, cursor: number, mark = '') {
      if (!Number.isSafeInteger(cursor) || cursor < 0) throw refusal(400, 'Invalid message cursor');
      const page = { schema: 'wovent.messenger.inbox.v1', orgId: organizationId };
      const last = await summaryOf(organizationId);
      if (cursor === last.total && (mark === '' || mark === last.mark)) {
        return { ...page, cursor, mark: last.mark, total: last.total, messages: [] };
      }
      const { state } = await open(organizationId);
      const total = state.headings.length;
      const isRestored = mark !== '' && mark !== markOf(state, cursor);
      const start = isRestored ? 0 : Math.min(cursor, total);
      const chunk = isRestored ? [] : state.headings.slice(start, start + INBOX_PAGE);
      const messages = chunk.flatMap(({ participants }, offset) => {
        if (!participants.includes(userId)) return [];
        const { payload, signature, senderUserId, serverReceivedAt } = messageAt(
          state,
          start + offset,
        );
        const device = state.devices.find(
          ({ deviceId, userId }) => deviceId === payload.senderDeviceId && userId === senderUserId,
        );
        const senderDevice = device ? publicPart(device) : null;
        return [{ payload, signature, senderUserId, senderDevice, serverReceivedAt }];
      });
      return {
        ...page,
        cursor: start + chunk.length,
        mark: markOf(state, start + chunk.length),
        total,
        messages,
      };
    },

    async accept({ organizationId, userId, activeMemberIds }: VaultPrincipal, body: unknown) {
      const message = signedMessageOf(body, now());
      const { payload, signature } = message;
      if (payload.organizationId !== organizationId) {
        throw refusal(403, 'Cross-organization message denied');
      }
      if (payload.recipientUserIds.some((id) => id === userId || !activeMemberIds.includes(id))) {
        throw refusal(403, REFUSED.strangerAddressed);
      }
      const duplicate = await changing(organizationId, async (state, write) => {
        const index = state.headings.findIndex(({ id }) => id === payload.id);
        if (index !== -1) {
          const known = messageAt(state, index);
          const repeated =
            known.senderUserId === userId &&
            known.signature === signature &&
            sameJson(known.payload, payload);
          if (!repeated) throw refusal(409, REFUSED.idTaken);
          return true;
        }
        const { signPublicKey } = sendingDevice(state, userId, payload);
        if (!(await isSignedBy(message, signPublicKey))) throw refusal(403, REFUSED.badSignature);
        if (state.headings.length >= MOST_STORED_MESSAGES) {
          throw refusal(507, 'Encrypted organization inbox retention limit reached');
        }
        await write(
          withMessage(state, {
            payload,
            signature,
            senderUserId: userId,
            serverReceivedAt: instant(),
          }),
        );
        return false;
      });
      if (!duplicate) notify?.(organizationId);
      return { accepted: true, duplicate, messageId: payload.id };
    },
  };
}

export type MessengerStore = ReturnType<typeof createMessengerStore>;
