// What the coordinator and a worker share: the signature on a worker's every request, and the envelope
// in which one job travels to one worker. Only public keys ever reach the coordinator.

import {
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
  randomBytes,
  randomUUID,
  sign,
  verify,
} from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import { type Infer, is } from '../../public/common/shapes.js';
import { canonicalJson } from '../common/canonical-json.js';
import { sha256Hex } from '../common/digests.js';
import { openBox, sealBox } from '../common/envelopes.js';

export const MESH_PATH = '/api/ai/mesh/';
export const SIGNATURE_HEADER = 'x-wovent-mesh-signature';
/** The digest of the body. With it, the signature can be checked before the body is there. */
export const BODY_HEADER = 'x-wovent-mesh-body';
export const WRONG_KEY_TYPE = 'Incorrect worker key type';
export const INVALID_KEY = 'Invalid worker public key';
/** How far a worker's clock may be from the node's, in either direction. */
export const CLOCK_TOLERANCE_MS = 90_000;
const SEALED_SCHEMA = 'wovent.mesh.sealed.v1';

type KeyType = 'ed25519' | 'x25519';
type PrivateKey = string | KeyObject;

const isKeyEncoding = is.text({ pattern: /^[\w-]{40,300}$/ });
const isNonce = is.text({ pattern: /^[0-9a-f-]{36}$/i });
const isSignature = is.text({ pattern: /^[\w-]{80,100}$/ });

export const isSealedJob = is.object({
  schema: is.oneOf(SEALED_SCHEMA),
  ephemeralPublicKey: is.text(),
  salt: is.text(),
  iv: is.text(),
  data: is.text(),
  tag: is.text(),
  context: is.text(),
});
type SealedJob = Infer<typeof isSealedJob>;

const bytesOf = (text: string): Buffer => Buffer.from(text, 'base64url');
const noJson = (): Error => new Error('Invalid canonical JSON payload');

/** Leaves out members without a value, and refuses dates, buffers and other instances. */
function plain(value: unknown): unknown {
  if (Array.isArray(value)) return Array.from(value, plain);
  if (typeof value !== 'object' || value === null) return value;
  if (![Object.prototype, null].includes(Object.getPrototypeOf(value))) throw noJson();
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  return Object.fromEntries(members.map(([name, member]) => [name, plain(member)]));
}

export const canonical = (value: unknown): string => canonicalJson(plain(value), noJson);

export const hashCanonical = (value: unknown): string => sha256Hex(canonical(value));

export function publicKey(encoded: unknown, type: KeyType): KeyObject {
  if (!isKeyEncoding(encoded)) throw new Error(INVALID_KEY);
  const key = createPublicKey({ key: bytesOf(encoded), format: 'der', type: 'spki' });
  if (key.asymmetricKeyType !== type) throw new Error(WRONG_KEY_TYPE);
  return key;
}

function privateKeyOf(given: PrivateKey, type: KeyType, wrongType: string): KeyObject {
  const key = typeof given === 'string' ? createPrivateKey(given) : given;
  if (key.asymmetricKeyType !== type) throw new Error(wrongType);
  return key;
}

export const exportPublic = (key: KeyObject): string =>
  key.export({ type: 'spki', format: 'der' }).toString('base64url');

export function workerIdentity() {
  const signing = generateKeyPairSync('ed25519');
  const encryption = generateKeyPairSync('x25519');
  const pem = (key: KeyObject): string => key.export({ type: 'pkcs8', format: 'pem' }).toString();
  return {
    signingPrivateKey: pem(signing.privateKey),
    encryptionPrivateKey: pem(encryption.privateKey),
    signingPublicKey: exportPublic(signing.publicKey),
    encryptionPublicKey: exportPublic(encryption.publicKey),
  };
}

/**
 * The key is parsed and exported again first, so that two encodings of one key give the same
 * fingerprint.
 */
export const workerFingerprint = (signingPublicKey: string): string =>
  sha256Hex(bytesOf(exportPublic(publicKey(signingPublicKey, 'ed25519'))));

interface SignedFields {
  readonly method: string | undefined;
  readonly path: string;
  readonly nodeId: string;
  readonly timestamp: number;
  readonly nonce: string;
  readonly body: unknown;
  /** Stands for a body that isn't there yet. */
  readonly bodyHash?: string | undefined;
}

function requestPayload({ body, bodyHash, ...fields }: SignedFields): Buffer {
  const { method, path } = fields;
  if ((method !== 'POST' && method !== 'GET') || !path.startsWith(MESH_PATH)) {
    throw new Error('Invalid mesh request');
  }
  const schema = 'wovent.mesh.signed-request.v1';
  return Buffer.from(canonical({ schema, ...fields, bodyHash: bodyHash ?? hashCanonical(body) }));
}

export function signWorkerRequest({
  privateKey,
  nodeId,
  path,
  method = 'POST',
  body = {},
  timestamp = Date.now(),
  nonce = randomUUID(),
}: Partial<SignedFields> &
  Pick<SignedFields, 'nodeId' | 'path'> & { readonly privateKey: PrivateKey }): Record<
  string,
  string
> {
  const key = privateKeyOf(privateKey, 'ed25519', 'Ed25519 key required');
  const payload = requestPayload({ method, path, nodeId, timestamp, nonce, body });
  return {
    'x-wovent-mesh-node': nodeId,
    'x-wovent-mesh-time': String(timestamp),
    'x-wovent-mesh-nonce': nonce,
    [SIGNATURE_HEADER]: sign(null, payload, key).toString('base64url'),
  };
}

/** Checks the time and the signature. The caller has to refuse a nonce that was used before. */
export function verifyWorkerRequest(request: {
  readonly headers: IncomingHttpHeaders;
  readonly method: string | undefined;
  readonly path: string;
  readonly body?: unknown;
  readonly bodyHash?: string;
  readonly node: { readonly id: string; readonly signingPublicKey: string };
  readonly now?: number;
}): { nonce: string; timestamp: number } {
  const { headers, method, path, body = {}, bodyHash, node, now = Date.now() } = request;
  const timestamp = Number(headers['x-wovent-mesh-time']);
  const { 'x-wovent-mesh-nonce': nonce, [SIGNATURE_HEADER]: signature } = headers;
  if (
    headers['x-wovent-mesh-node'] !== node.id ||
    !Number.isSafeInteger(timestamp) ||
    Math.abs(now - timestamp) > CLOCK_TOLERANCE_MS ||
    !isNonce(nonce) ||
    !isSignature(signature)
  ) {
    throw new Error('Worker authentication denied');
  }
  const signed = { method, path, nodeId: node.id, timestamp, nonce, body, bodyHash };
  const payload = requestPayload(signed);
  if (!verify(null, payload, publicKey(node.signingPublicKey, 'ed25519'), bytesOf(signature))) {
    throw new Error('Worker signature denied');
  }
  return { nonce, timestamp };
}

/** Binds an envelope to one job on one worker. */
export const jobContext = (organizationId: string, jobId: string, nodeId: string): string =>
  `${organizationId}:${jobId}:${nodeId}`;

function envelopeKey(
  privateKey: KeyObject,
  otherKey: string,
  salt: Buffer,
  context: string,
): Buffer {
  const secret = diffieHellman({ privateKey, publicKey: publicKey(otherKey, 'x25519') });
  return Buffer.from(hkdfSync('sha256', secret, salt, `${SEALED_SCHEMA}:${context}`, 32));
}

export function sealForWorker(payload: unknown, recipientKey: string, context: string): SealedJob {
  if (!is.text({ max: 200 })(context)) throw new Error('Invalid mesh encryption context');
  const ephemeral = generateKeyPairSync('x25519');
  const salt = randomBytes(32);
  const key = envelopeKey(ephemeral.privateKey, recipientKey, salt, context);
  return {
    schema: SEALED_SCHEMA,
    ephemeralPublicKey: exportPublic(ephemeral.publicKey),
    salt: salt.toString('base64url'),
    ...sealBox(key, canonical(payload), Buffer.from(context)),
    context,
  };
}

export function openWorkerEnvelope(
  envelope: unknown,
  privateKey: PrivateKey,
  context: string,
): unknown {
  if (!isSealedJob(envelope) || envelope.context !== context) {
    throw new Error('Job envelope context mismatch');
  }
  const own = privateKeyOf(privateKey, 'x25519', 'X25519 private key required');
  const key = envelopeKey(own, envelope.ephemeralPublicKey, bytesOf(envelope.salt), context);
  return JSON.parse(openBox(key, envelope, Buffer.from(context)).toString());
}
