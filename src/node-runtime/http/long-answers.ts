// An answer stays in memory until its reader has taken it. Anybody could ask for a long one hundreds of
// times and read none of them.

import type { ServerResponse } from 'node:http';
import { setImmediate } from 'node:timers/promises';
import { createFewAtOnce } from '../common/queue-lock.js';
import { hasItsTurn, STALLED_MS } from './file-answers.js';

/** On a bad line, some that nobody reads any more can last until they time out. */
export const ANSWERS_AT_ONCE = 16;
const withAnswer = createFewAtOnce(ANSWERS_AT_ONCE);

/**
 * Makes one person's answer. With the same key, which names the person, only a few are made at once, and each
 * keeps its place until it is out.
 */
export async function answerInTurn(
  response: ServerResponse,
  key: string,
  answer: () => Promise<void>,
): Promise<void> {
  if (!(await hasItsTurn(response))) return;
  await withAnswer(
    key,
    async () => {
      // The caller may have left while they waited.
      if (response.closed) return;
      await answer();
      if (!response.closed) {
        response.setTimeout(STALLED_MS);
        await new Promise((resolve) => response.once('close', resolve));
      }
      // A hundred quick ones in a row would keep everybody else waiting.
      await setImmediate();
    },
    response.req,
  );
}
