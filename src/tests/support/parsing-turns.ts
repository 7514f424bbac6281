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

/** Weighs the JSON that is parsed from now on, in characters: all of it, and the most in one turn of the event loop. */
export function weighParsing(t: TestContext): { total: number; atOnce: number } {
  const parsed = { total: 0, atOnce: 0 };
  let thisTurn = 0;
  let next = setImmediate(function beginTurn() {
    thisTurn = 0;
    next = setImmediate(beginTurn);
  });
  t.after(() => clearImmediate(next));
  const { parse } = JSON;
  t.mock.method(JSON, 'parse', (text: string) => {
    thisTurn += text.length;
    parsed.total += text.length;
    parsed.atOnce = Math.max(parsed.atOnce, thisTurn);
    return parse(text) as unknown;
  });
  return parsed;
}
