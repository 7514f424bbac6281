// Lets tests look at, stop or spoil every change that the node's code makes to the disk, and count
// what it reads.

import { promises } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import type { TestContext } from 'node:test';

/**
 * Calls `before` with the arguments of each call that changes something. Returns the function that
 * ends this.
 */
export function watchDisk(before: (...args: readonly unknown[]) => void): () => void {
  const original = { ...promises };
  const watched =
    <Args extends unknown[], Result>(call: (...args: Args) => Promise<Result>) =>
    async (...args: Args): Promise<Result> => {
      before(...args);
      return call(...args);
    };
  const { open, writeFile, rename, link, rm } = original;
  Object.assign(promises, {
    open: watched(open),
    writeFile: watched(writeFile),
    rename: watched(rename),
    link: watched(link),
    rm: watched(rm),
  });
  // Modules that imported the functions by name see the change only now.
  syncBuiltinESMExports();
  return () => {
    Object.assign(promises, original);
    syncBuiltinESMExports();
  };
}

/** The paths of all files that the node's code reads whole from now on. */
export function noteReads(t: TestContext): string[] {
  const { readFile } = promises;
  const paths: string[] = [];
  const noting = (path: string, options?: BufferEncoding) => {
    paths.push(path);
    return readFile(path, options);
  };
  Object.assign(promises, { readFile: noting });
  syncBuiltinESMExports();
  t.after(() => {
    Object.assign(promises, { readFile });
    syncBuiltinESMExports();
  });
  return paths;
}
