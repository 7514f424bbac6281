// Whether the node serves others while it parses something long.

import type { TestContext } from 'node:test';

/** Counts from now on in how many turns of the event loop JSON is parsed. */
export function watchParsing(t: TestContext): () => number {
  let turn = 0;
  const serving = setInterval(() => {
    turn += 1;
  }, 1);
  t.after(() => clearInterval(serving));
  const { parse } = JSON;
  const turns = new Set<number>();
  t.mock.method(JSON, 'parse', (text: string) => {
    turns.add(turn);
    return parse(text) as unknown;
  });
  return () => turns.size;
}
