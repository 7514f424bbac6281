// How long a text has to be is said behind its refusal: below the field, everybody would read it every time.

import { messageOf } from '../common/text.js';
import { statusOf } from './node-calls.js';

/**
 * Makes a handler for a refused call. It adds the shortest length if one of these texts was shorter.
 *
 * @param what begins the sentence, such as “A name”
 */
export const sayShortest =
  (what: string, shortest: number, ...texts: readonly string[]) =>
  (error: unknown): never => {
    const isTooShort = texts.some((text) => text.trim().length < shortest);
    if (statusOf(error) !== 400 || !isTooShort) throw error;
    throw new Error(`${messageOf(error)}. ${what} has at least ${shortest} characters.`);
  };
