// What a power cut would leave of a folder. No test can cut the power, and a killed process loses
// nothing that the system has taken from it; so this keeps what has been flushed by now.

import {
  fstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { join } from 'node:path';
import type { TestContext } from 'node:test';

/** The inode number alone is not enough, because the system reuses the number of a removed file. */
const identityOf = ({ ino, birthtimeMs }: Stats): string => `${ino} ${birthtimeMs}`;

/**
 * Begins to track what has been flushed; what the folder holds now counts as flushed. `beforeFlush`
 * is called before each flush of a file or folder in it, and can make that fail by throwing. Call
 * this once in a test, because it replaces the real system call.
 */
export async function watchFlushes(
  t: TestContext,
  root: string,
  beforeFlush = (_path: string): void => {},
) {
  /** A file's bytes, or a folder's names with what each leads to. */
  const flushed = new Map<string, Buffer | ReadonlyMap<string, string>>();
  const paths = (): string[] => [
    root,
    ...readdirSync(root, { recursive: true, encoding: 'utf8' }).map((name) => join(root, name)),
  ];

  function keep(path: string): void {
    const status = statSync(path);
    if (status.isFile()) {
      flushed.set(identityOf(status), readFileSync(path));
      return;
    }
    const names = new Map<string, string>();
    for (const name of readdirSync(path)) {
      const entry = statSync(join(path, name));
      const identity = identityOf(entry);
      names.set(name, identity);
      if (!flushed.has(identity)) flushed.set(identity, entry.isFile() ? Buffer.of() : new Map());
    }
    flushed.set(identityOf(status), names);
  }

  function write(identity: string, path: string): void {
    const content = flushed.get(identity);
    if (content instanceof Map) {
      mkdirSync(path, { recursive: true });
      for (const [name, entry] of content) write(entry, join(path, name));
    } else {
      writeFileSync(path, content as Buffer);
    }
  }

  paths().forEach(keep);
  const handle = await open(process.execPath);
  await handle.close();
  const prototype = Object.getPrototypeOf(handle) as FileHandle;
  t.mock.method(prototype, 'sync', async function (this: FileHandle) {
    const identity = identityOf(fstatSync(this.fd));
    const path = paths().find((each) => identityOf(statSync(each)) === identity);
    if (path === undefined) return;
    beforeFlush(path);
    keep(path);
  });

  /** Writes into another folder what a power cut at this moment would leave of this one. */
  return function leave(target: string): void {
    // Windows has no call that flushes a folder, and looks after it by itself.
    if (process.platform === 'win32') {
      for (const path of paths()) if (statSync(path).isDirectory()) keep(path);
    }
    write(identityOf(statSync(root)), target);
  };
}
