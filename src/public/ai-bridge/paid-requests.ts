// Requests that the node hands on to AI services, which are paid for each time.

import { callNode, statusOf } from '../ui/node-calls.js';

const LOST =
  'No answer came from Wovent’s node. Check the connection, and send the same request again: if it has been answered meanwhile, you get that answer.';

/** The names of the calls whose answers haven't arrived, by what was asked. */
const unanswered = new Map<string, string>();

/**
 * The same request, sent again after its answer was lost, is the same call for the node, which then gives the answer that
 * it has.
 *
 * @param isShown whether the page still shows the answer. Whoever was elsewhere can come back and ask for it again.
 */
export async function askServices(
  path: string,
  token: string,
  body: object,
  isShown = (): boolean => true,
): Promise<unknown> {
  const asked = JSON.stringify([path, body]);
  const name = unanswered.get(asked) ?? crypto.randomUUID();
  unanswered.set(asked, name);
  try {
    const answer = await callNode(path, { method: 'POST', token, body, name });
    if (isShown()) unanswered.delete(asked);
    return answer;
  } catch (error) {
    if (statusOf(error) === 0) throw new Error(LOST, { cause: error });
    unanswered.delete(asked);
    throw error;
  }
}
