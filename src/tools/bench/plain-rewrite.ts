import { open, rename } from 'node:fs/promises';

/** The common plain way: a temporary file, flushed and renamed over the old one. */
export async function rewrite(path: string, bytes: Uint8Array): Promise<void> {
  const file = await open(`${path}.new`, 'w');
  await file.writeFile(bytes);
  await file.sync();
  await file.close();
  await rename(`${path}.new`, path);
}
