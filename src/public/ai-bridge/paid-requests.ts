// Requests that the node hands on to AI services, which are paid for each time.

import { sha256Of } from '../common/sha256.js';
import { callNode, statusOf } from '../ui/node-calls.js';

const LOST =
  'No answer came from Wovent’s node. Check the connection, and send the same request again: if it has been answered meanwhile, you get that answer.';

/** Whoever asks the same on the next day wants another answer. */
const LONGEST_MS = 12 * 60 * 60_000;

/** Completes when somebody looks at the page. Phones end one that is out of sight, with the answer that nobody has read. */
export const whenSeen = (): Promise<unknown> =>
  new Promise((resolve) => {
    if (document.hidden) document.addEventListener('visibilitychange', resolve, { once: true });
    else resolve(undefined);
  });

/**
 * The same request, sent again after its answer was lost, is the same call for the node, which then gives the answer that
 * it has. Its name outlasts the page until the answer has been seen.
 *
 * @param isShown whether the page still shows the answer. Whoever was elsewhere can come back and ask for it again.
 */
export async function askServices(
  path: string,
  token: string,
  body: object,
  isShown = (): boolean => true,
): Promise<unknown> {
  const place = `wovent-unanswered-v1/${await sha256Of(JSON.stringify([path, body]))}`;
  const former = sessionStorage.getItem(place) ?? '';
  const isRecent = Date.now() - Number.parseInt(former, 10) < LONGEST_MS;
  const name = isRecent ? former : `${Date.now()}-${crypto.randomUUID()}`;
  sessionStorage.setItem(place, name);
  try {
    const answer = await callNode(path, { method: 'POST', token, body, name });
    if (isShown()) void whenSeen().then(() => sessionStorage.removeItem(place));
    return answer;
  } catch (error) {
    if (statusOf(error) === 0) throw new Error(LOST, { cause: error });
    sessionStorage.removeItem(place);
    throw error;
  }
}
