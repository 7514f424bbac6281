// How long the node works for each request. While one waits for the disk or a lock, the node serves others, so the
// time from its beginning to its end says nothing. Node.js tells before and after each piece of work whose it is.

import { AsyncLocalStorage, createHook } from 'node:async_hooks';

export interface Work {
  /** In milliseconds, without the piece that is being done now. */
  worked: number;
}

const works = new AsyncLocalStorage<Work | undefined>();
let current: Work | undefined;
let since = 0;

function goOnWith(next: Work | undefined): void {
  if (current === next) return;
  const now = performance.now();
  if (current) current.worked += now - since;
  current = next;
  since = now;
}

createHook({
  before: () => goOnWith(works.getStore()),
  after: () => goOnWith(undefined),
}).enable();

/** Runs a function, and counts for how long the node is busy with it and with all that it begins. */
export const measure = <Result>(work: Work, run: () => Result): Result =>
  works.run(work, () => {
    goOnWith(work);
    return run();
  });

/** Runs a function that begins something of the node's own, such as a timer that looks after a request. */
export const leaveOut = <Result>(run: () => Result): Result => works.run(undefined, run);

export const workedFor = (work: Work): number =>
  work.worked + (current === work ? performance.now() - since : 0);
