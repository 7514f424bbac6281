// The node runs this module too.

// End-to-end encryption between devices. A message is sealed once for every device of every
// participant and signed by the device that sends it; private keys never leave their device.

import { fromBase64url, toBase64url } from '../common/base64url.js';
import { isUuid } from '../common/identifiers.js';
import { textOf } from '../common/text.js';
import {
  type DeviceRegistration,
  IV_BYTES,
  LONGEST_TEXT,
  type MessengerEnvelope,
  type MessengerPayload,
  MOST_ENVELOPES,
  MOST_RECIPIENTS,
  type PublicKey,
  type RosterDevice,
  SALT_BYTES,
  type SignedMessengerMessage,
} from './message-format.js';

/**
 * `CryptoKey`, written so that it compiles with the browser's type declarations and with Node's.
 */
type Key = Awaited<ReturnType<typeof crypto.subtle.importKey>>;

export interface MessengerIdentity extends DeviceRegistration {
  readonly boxPrivate: Key;
  readonly signPrivate: Key;
}

export const RECIPIENT_NOT_ENROLLED = 'Recipient has not enrolled an encrypted messaging device';
export const SENDER_NOT_ENROLLED = 'Your device must be registered before sending';
export const FOR_ANOTHER_DEVICE = 'Message was encrypted for another device';
export const UNVERIFIABLE = 'Encrypted message cannot be verified on this device';

export const BOX_KEY = { name: 'ECDH', namedCurve: 'P-256' } as const;
export const SIGN_KEY = { name: 'ECDSA', namedCurve: 'P-256' } as const;
const SIGNATURE = { name: 'ECDSA', hash: 'SHA-256' } as const;

const encoder = new TextEncoder();
const decoder = new TextDecoder('utf-8', { fatal: true });

const randomBytes = (length: number) => crypto.getRandomValues(new Uint8Array(length));

/**
 * The fields of a public key that define its point on the curve. They are all that is needed, and
 * some browsers refuse a key with certain others.
 */
const pointOf = ({ kty, crv, x, y }: PublicKey) => ({ kty, crv, x, y });

/** What is signed: the payload's text with its keys in the order in which they came. */
const signedBytes = (payload: MessengerPayload) => encoder.encode(JSON.stringify(payload));

export async function newMessengerIdentity(
  deviceId: string = crypto.randomUUID(),
): Promise<MessengerIdentity> {
  if (!isUuid(deviceId)) throw new Error('Secure messaging device identifier invalid');
  const box = await crypto.subtle.generateKey(BOX_KEY, false, ['deriveBits']);
  const sign = await crypto.subtle.generateKey(SIGN_KEY, false, ['sign', 'verify']);
  return {
    deviceId,
    boxPrivate: box.privateKey,
    signPrivate: sign.privateKey,
    boxPublicKey: (await crypto.subtle.exportKey('jwk', box.publicKey)) as PublicKey,
    signPublicKey: (await crypto.subtle.exportKey('jwk', sign.publicKey)) as PublicKey,
  };
}

/** Binds an envelope to its organization, its message and its two devices. */
const contextOf = (
  {
    organizationId,
    id,
    senderDeviceId,
  }: Pick<MessengerPayload, 'organizationId' | 'id' | 'senderDeviceId'>,
  deviceId: string,
) =>
  encoder.encode(`wovent-member-message-v1|${organizationId}|${id}|${senderDeviceId}|${deviceId}`);

/** The key of one envelope. The sending and the receiving device each derive the same one. */
async function envelopeKey(
  own: MessengerIdentity,
  other: PublicKey,
  salt: Uint8Array<ArrayBuffer>,
  info: Uint8Array<ArrayBuffer>,
): Promise<Key> {
  const publicKey = await crypto.subtle.importKey('jwk', pointOf(other), BOX_KEY, false, []);
  const shared = await crypto.subtle.deriveBits(
    { name: 'ECDH', public: publicKey },
    own.boxPrivate,
    256,
  );
  return crypto.subtle.deriveKey(
    { name: 'HKDF', hash: 'SHA-256', salt, info },
    await crypto.subtle.importKey('raw', shared, 'HKDF', false, ['deriveKey']),
    { name: 'AES-GCM', length: 256 },
    false,
    ['encrypt', 'decrypt'],
  );
}

export interface SealOptions {
  readonly organizationId: string;
  readonly conversationId: string;
  readonly recipientUserIds: readonly string[];
  readonly senderUserId: string;
  readonly identity: MessengerIdentity;
  /** The devices of all members, as the relay lists them now. */
  readonly devices: readonly Pick<RosterDevice, 'deviceId' | 'userId' | 'boxPublicKey'>[];
  readonly text: string;
  readonly at?: string;
  readonly id?: string;
}

export async function sealMessengerMessage(options: SealOptions): Promise<SignedMessengerMessage> {
  const { organizationId, conversationId, senderUserId, identity } = options;
  const { at = new Date().toISOString(), id = crypto.randomUUID() } = options;
  const named = [organizationId, conversationId, senderUserId, id].every(isUuid);
  if (!named || !identity.boxPrivate || !identity.signPrivate) {
    throw new Error('Secure device identity required');
  }
  const text = textOf(options.text).trim();
  if (text === '' || text.length > LONGEST_TEXT) {
    throw new Error(`Messages must contain 1–${LONGEST_TEXT} characters`);
  }
  const recipientUserIds = [...new Set(options.recipientUserIds)].sort();
  if (
    recipientUserIds.length === 0 ||
    recipientUserIds.length > MOST_RECIPIENTS ||
    recipientUserIds.some((userId) => !isUuid(userId) || userId === senderUserId)
  ) {
    throw new Error('Choose other members of your organization');
  }
  const devices = options.devices.filter(
    ({ userId }) => userId === senderUserId || recipientUserIds.includes(userId),
  );
  const senderDeviceId = identity.deviceId;
  if (
    devices.length > MOST_ENVELOPES ||
    !devices.some(({ deviceId }) => deviceId === senderDeviceId)
  ) {
    throw new Error(SENDER_NOT_ENROLLED);
  }
  if (!recipientUserIds.every((recipient) => devices.some(({ userId }) => userId === recipient))) {
    throw new Error(RECIPIENT_NOT_ENROLLED);
  }

  const plain = encoder.encode(text);
  const envelopes = await Promise.all(
    devices.map(async ({ deviceId, userId, boxPublicKey }): Promise<MessengerEnvelope> => {
      const salt = randomBytes(SALT_BYTES);
      const iv = randomBytes(IV_BYTES);
      const context = contextOf({ organizationId, id, senderDeviceId }, deviceId);
      const ciphertext = await crypto.subtle.encrypt(
        { name: 'AES-GCM', iv, additionalData: context },
        await envelopeKey(identity, boxPublicKey, salt, context),
        plain,
      );
      return {
        deviceId,
        recipientUserId: userId,
        iv: toBase64url(iv),
        salt: toBase64url(salt),
        ciphertext: toBase64url(new Uint8Array(ciphertext)),
      };
    }),
  );
  const payload: MessengerPayload = {
    id,
    organizationId,
    conversationId,
    createdAt: at,
    senderDeviceId,
    contentType: 'text',
    recipientUserIds,
    envelopes,
  };
  const signature = await crypto.subtle.sign(SIGNATURE, identity.signPrivate, signedBytes(payload));
  return { payload, signature: toBase64url(new Uint8Array(signature)) };
}

/** Whether the holder of this key signed exactly this payload. */
export async function isSignedBy(
  { payload, signature }: SignedMessengerMessage,
  signPublicKey: PublicKey,
): Promise<boolean> {
  try {
    const key = await crypto.subtle.importKey('jwk', pointOf(signPublicKey), SIGN_KEY, false, [
      'verify',
    ]);
    return await crypto.subtle.verify(
      SIGNATURE,
      key,
      fromBase64url(signature),
      signedBytes(payload),
    );
  } catch {
    return false;
  }
}

/** The text of a message. The caller has to check whose device `senderDevice` is. */
export async function openMessengerMessage(options: {
  readonly record: SignedMessengerMessage;
  readonly organizationId: string;
  readonly identity: MessengerIdentity;
  readonly senderDevice: DeviceRegistration | null | undefined;
}): Promise<string> {
  const { record, organizationId, identity, senderDevice } = options;
  const { payload } = record;
  if (
    !identity.deviceId ||
    !payload ||
    payload.organizationId !== organizationId ||
    !senderDevice ||
    senderDevice.deviceId !== payload.senderDeviceId
  ) {
    throw new Error(UNVERIFIABLE);
  }
  if (!(await isSignedBy(record, senderDevice.signPublicKey))) {
    throw new Error('Sender signature verification failed');
  }
  const envelope = payload.envelopes.find(({ deviceId }) => deviceId === identity.deviceId);
  if (!envelope) throw new Error(FOR_ANOTHER_DEVICE);
  const context = contextOf(payload, identity.deviceId);
  const plain = await crypto.subtle.decrypt(
    { name: 'AES-GCM', iv: fromBase64url(envelope.iv), additionalData: context },
    await envelopeKey(identity, senderDevice.boxPublicKey, fromBase64url(envelope.salt), context),
    fromBase64url(envelope.ciphertext),
  );
  return decoder.decode(plain);
}
