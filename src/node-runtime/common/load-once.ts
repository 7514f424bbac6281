// What is loaded only when it is first needed.

import { closeSync, openSync } from 'node:fs';
import { devNull } from 'node:os';

/** Loads a value when it is first asked for, and keeps it. After a failure the next call tries again. */
export function loadOnce<Value>(load: () => Promise<Value>): () => Promise<Value> {
  let known: Promise<Value> | null = null;
  return () => {
    known ??= load().catch((error: unknown) => {
      known = null;
      throw error;
    });
    return known;
  };
}

/** Twice what the largest group of services has open while it is imported. */
const HANDLES_OF_AN_IMPORT = 128;

/**
 * Fails while the process has hardly any free file handles. Node.js keeps a failed import for as long as
 * the process runs, so an import that would fail for want of them must not begin.
 */
export function requireFreeHandles(): void {
  const opened: number[] = [];
  try {
    while (opened.length < HANDLES_OF_AN_IMPORT) opened.push(openSync(devNull, 'r'));
  } finally {
    opened.forEach(closeSync);
  }
}

/** Imports a module when it is first needed. */
export const importOnce = <Module>(load: () => Promise<Module>): (() => Promise<Module>) =>
  loadOnce(async () => {
    requireFreeHandles();
    return load();
  });
