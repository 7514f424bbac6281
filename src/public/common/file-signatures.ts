// The first bytes by which a file shows its format.

const startsWith =
  (...signature: readonly number[]) =>
  (bytes: Uint8Array): boolean =>
    signature.every((byte, index) => bytes[index] === byte);

export const hasPngSignature = startsWith(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a);
export const hasJpegSignature = startsWith(0xff, 0xd8, 0xff);
/** "%PDF" */
export const hasPdfSignature = startsWith(0x25, 0x50, 0x44, 0x46);
/** "PK": Word and Excel files are ZIP archives. */
export const hasZipSignature = startsWith(0x50, 0x4b);
