// What a device may send, checked as far as that is possible without the organization's file.

import { webcrypto } from 'node:crypto';
import { is } from '../../../public/common/shapes.js';
import {
  DeviceRegistration,
  MessengerEnvelope,
  type MessengerPayload,
  MOST_ENVELOPES,
  MOST_MS_OLD,
  PAYLOAD_FIELDS,
  Signature,
  type SignedMessengerMessage,
} from '../../../public/messenger/message-format.js';
import { BOX_KEY, SIGN_KEY } from '../../../public/messenger/messenger-crypto.js';
import { demand, refusal } from '../../common/refusal.js';

const MOST_MS_AHEAD = 5 * 60 * 1000;

const { id, organizationId, conversationId, senderDeviceId, contentType } = PAYLOAD_FIELDS;
const Identifiers = is.object({ id, organizationId, conversationId, senderDeviceId, contentType });
const Signed = is.exact({ payload: is.anything, signature: Signature });

const areDistinct = (values: readonly string[]): boolean => new Set(values).size === values.length;

export function validateMessengerPayload(payload: unknown, now = Date.now()): MessengerPayload {
  const names = Object.keys(PAYLOAD_FIELDS);
  if (
    !is.fields(payload) ||
    Object.keys(payload).length !== names.length ||
    !names.every((name) => Object.hasOwn(payload, name))
  ) {
    throw refusal(400, 'Unsupported signed message schema');
  }
  demand(Identifiers, payload, 400, 'Invalid signed conversation identifiers');
  const { recipientUserIds, createdAt, envelopes } = payload;
  if (!PAYLOAD_FIELDS.recipientUserIds(recipientUserIds) || !areDistinct(recipientUserIds)) {
    throw refusal(400, 'Invalid recipients');
  }
  const age = typeof createdAt === 'string' ? now - Date.parse(createdAt) : Number.NaN;
  if (!(age >= -MOST_MS_AHEAD && age <= MOST_MS_OLD)) {
    throw refusal(400, 'Message timestamp outside offline retention window');
  }
  if (!is.list(is.anything, { min: 1, max: MOST_ENVELOPES })(envelopes)) {
    throw refusal(400, 'Invalid encrypted device envelopes');
  }
  if (
    !envelopes.every(MessengerEnvelope) ||
    !areDistinct(envelopes.map(({ deviceId }) => deviceId))
  ) {
    throw refusal(400, 'Invalid encrypted device envelope');
  }
  // Returns the payload itself: the signature covers its fields in the order in which they arrived,
  // and a checked copy could change that.
  return payload as MessengerPayload;
}

export function signedMessageOf(body: unknown, now: number): SignedMessengerMessage {
  if (!Signed(body) || !Object.hasOwn(body, 'payload')) {
    throw refusal(400, 'Invalid signed encrypted message');
  }
  return { payload: validateMessengerPayload(body.payload, now), signature: body.signature };
}

export async function registrationOf(body: unknown): Promise<DeviceRegistration> {
  const device = demand(DeviceRegistration, body, 400, 'Invalid device public identity');
  const boxKey = device.boxPublicKey as webcrypto.JsonWebKey;
  const signKey = device.signPublicKey as webcrypto.JsonWebKey;
  try {
    await webcrypto.subtle.importKey('jwk', boxKey, BOX_KEY, false, []);
    await webcrypto.subtle.importKey('jwk', signKey, SIGN_KEY, false, ['verify']);
  } catch {
    throw refusal(400, 'Cryptographically invalid device public key');
  }
  return device;
}
