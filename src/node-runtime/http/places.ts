// A request stays in memory until it is served, and its answer until its reader has taken it. Anybody could send
// hundreds of long ones that never end, or ask for long answers and read none.

import type { ServerResponse } from 'node:http';
import { createFewAtOnce } from '../common/queue-lock.js';
import { mayAnswer, STALLED_MS } from './file-answers.js';

/** On a bad line, some that nobody waits for any more can last until they time out. */
export const MOST_PLACES = 16;
const withPlace = createFewAtOnce(MOST_PLACES);

/**
 * Serves one person's request. With the same key, which names the person, only a few are begun, and each keeps its
 * place until its answer is out. The others stay with their sender.
 */
export async function keepPlace(
  key: string,
  response: ServerResponse,
  serve: () => Promise<void>,
): Promise<void> {
  if (!(await mayAnswer(response))) return;
  await withPlace(
    key,
    async () => {
      // The caller may have left while they waited.
      if (response.closed) return;
      await serve();
      if (response.closed) return;
      response.setTimeout(STALLED_MS);
      await new Promise((resolve) => response.once('close', resolve));
    },
    response.req,
  );
}
