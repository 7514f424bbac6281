// The forms of identifiers and encoded bytes that pages and node both check.

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;
const SHA256_HEX = /^[0-9a-f]{64}$/;
const BASE64URL_32_BYTES = /^[\w-]{43}$/;
const BASE64URL_12_BYTES = /^[\w-]{16}$/;

/** A UUID in canonical lower-case form, which is how Wovent writes all of its own. */
export const isUuid = (value: unknown): value is string =>
  typeof value === 'string' && UUID.test(value);

/** A UUID in letters of either case, as people may type it. */
export const isUuidInAnyCase = (value: unknown): value is string =>
  typeof value === 'string' && UUID.test(value.toLowerCase());

/**
 * The canonical form of a UUID that somebody typed, which other programs show in capitals. Null for
 * anything else.
 */
export const readUuid = (value: unknown): string | null =>
  isUuidInAnyCase(value) ? value.toLowerCase() : null;

/** Unpadded base64url of 32 bytes: organization keys, room proofs and session tokens. */
export const isKeyText = (value: unknown): value is string =>
  typeof value === 'string' && BASE64URL_32_BYTES.test(value);

/** Unpadded base64url of 12 bytes: the IV of an envelope. */
export const isIvText = (value: unknown): value is string =>
  typeof value === 'string' && BASE64URL_12_BYTES.test(value);

/** A SHA-256 digest in lower-case hex, the form that stored files and receipts use. */
export const isSha256Hex = (value: unknown): value is string =>
  typeof value === 'string' && SHA256_HEX.test(value);

/** A SHA-256 digest as people and other programs may write it, in letters of either case. */
export const isSha256HexInAnyCase = (value: unknown): value is string =>
  typeof value === 'string' && SHA256_HEX.test(value.toLowerCase());

/** The rough form of an e-mail address. Whether it exists shows only when mail is sent to it. */
export const EMAIL_FORM = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
