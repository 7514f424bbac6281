// The node runs this module too.

// The format and the limits of devices and messages. The page makes them by these rules, and the
// relay on the node checks them.

import { type Infer, is } from '../common/shapes.js';

export const LONGEST_TEXT = 6000;
export const MOST_RECIPIENTS = 16;
export const MOST_ENVELOPES = 48;
export const MOST_OWN_DEVICES = 6;
export const MOST_STORED_MESSAGES = 4000;
/** How long after it was written a message may reach the relay. */
export const MOST_MS_OLD = 90 * 24 * 60 * 60 * 1000;
export const INBOX_PAGE = 75;
export const DEVICE_BODY_BYTES = 2300;
export const MESSAGE_BODY_BYTES = 65_536;
export const IV_BYTES = 12;
export const SALT_BYTES = 16;

/** One byte of text with its authentication tag. */
const SHORTEST_CIPHERTEXT = 23;
const LONGEST_CIPHERTEXT = 12_500;

/** The relay's refusals that a page acts on. */
export const REFUSED = {
  deviceBound: 'Device identity already bound; cannot silently replace keys',
  deviceLimit: 'Six-device identity limit; revoke an old device',
  strangerAddressed: 'Recipient not in current organization or addressed to sender',
  idTaken: 'Message ID already used for different content',
  senderNotEnrolled: 'Sending device is not enrolled',
  recipientWithoutDevice: 'Every recipient must enroll a messaging device before delivery',
  staleEnvelopes: 'Message must be encrypted separately for every active participant device',
  badSignature: "Sender's device signature failed",
} as const;

const base64url = (min: number, max = min) => is.text({ min, max, pattern: /^[\w-]+$/ });
const charactersFor = (bytes: number): number => Math.ceil((bytes * 4) / 3);

export const PublicKey = is.exact({
  kty: is.oneOf('EC'),
  crv: is.oneOf('P-256'),
  x: base64url(43),
  y: base64url(43),
  key_ops: is.anything,
  ext: is.anything,
  alg: is.anything,
});
export type PublicKey = Infer<typeof PublicKey>;

const deviceKeys = { deviceId: is.id, boxPublicKey: PublicKey, signPublicKey: PublicKey };

export const DeviceRegistration = is.exact(deviceKeys);
export type DeviceRegistration = Infer<typeof DeviceRegistration>;

export const RosterDevice = is.object({ ...deviceKeys, userId: is.id, registeredAt: is.text() });
export type RosterDevice = Infer<typeof RosterDevice>;

/** One device's copy of a message. */
export const MessengerEnvelope = is.exact({
  deviceId: is.id,
  recipientUserId: is.id,
  iv: base64url(charactersFor(IV_BYTES)),
  salt: base64url(charactersFor(SALT_BYTES)),
  ciphertext: base64url(SHORTEST_CIPHERTEXT, LONGEST_CIPHERTEXT),
});
export type MessengerEnvelope = Infer<typeof MessengerEnvelope>;

/** The fields of a payload, in the order in which a device signs them. */
export const PAYLOAD_FIELDS = {
  id: is.id,
  organizationId: is.id,
  conversationId: is.id,
  createdAt: is.text(),
  senderDeviceId: is.id,
  contentType: is.oneOf('text'),
  recipientUserIds: is.list(is.id, { min: 1, max: MOST_RECIPIENTS }),
  envelopes: is.list(MessengerEnvelope, { min: 1, max: MOST_ENVELOPES }),
} as const;

export const MessengerPayload = is.exact(PAYLOAD_FIELDS);
export type MessengerPayload = Infer<typeof MessengerPayload>;

export const Signature = base64url(charactersFor(55), charactersFor(100));

export interface SignedMessengerMessage {
  readonly payload: MessengerPayload;
  readonly signature: string;
}

const storedFields = {
  payload: MessengerPayload,
  signature: Signature,
  senderUserId: is.id,
  serverReceivedAt: is.text(),
};

/** A message as the relay keeps it. */
export const StoredMessage = is.object(storedFields);
export type StoredMessage = Infer<typeof StoredMessage>;

const SenderDevice = is.object({ ...deviceKeys, userId: is.id });
export type SenderDevice = Infer<typeof SenderDevice>;

/** A message as its reader gets it, with the device that sent it, which may be revoked by now. */
export const ReceivedMessage = is.object({
  ...storedFields,
  senderDevice: is.nullable(SenderDevice),
});
export type ReceivedMessage = Infer<typeof ReceivedMessage>;

/**
 * Whether the relay has room for a sealed message. That depends on the bytes of the text and on the
 * number of devices, so a text within `LONGEST_TEXT` can still be too long.
 */
export const fitsRelay = ({ payload, signature }: SignedMessengerMessage): boolean =>
  payload.envelopes.every(({ ciphertext }) => ciphertext.length <= LONGEST_CIPHERTEXT) &&
  // A sealed message is all ASCII: one byte for each character.
  JSON.stringify({ payload, signature }).length <= MESSAGE_BODY_BYTES;
