// Decides whether an utterance is meant for VESK, so that what people say to each other is let go.

import { textOf } from '../common/text.js';
import { WAKE_SPELLINGS } from './vesk-name.js';

export type WakeVerdict =
  | { readonly type: 'ignore' }
  | { readonly type: 'wake'; readonly armedUntil: number }
  | { readonly type: 'command'; readonly text: string; readonly explicitWake: boolean };

export const LONGEST_UTTERANCE = 1200;
/** For this long after hearing its name, VESK accepts a request that doesn't begin with it. */
export const FOLLOW_UP_MS = 12_000;

const ADDRESSED = new RegExp(
  `^(?:(?:hey|hi|hello|okay|ok)[\\s,]+)?(?:${WAKE_SPELLINGS.join('|')})\\b[\\s,.:;!?]*(.*)$`,
  'i',
);
const WAKE_ONLY = /^(?:wake(?: up)?|hello|hey|are you listening)?$/i;

/**
 * The caller keeps the `armedUntil` that it gets when VESK is woken, passes it along with the next
 * utterance, and sets it back to 0 when it acts on a command.
 */
export function classifyVESKWake(
  utterance: unknown,
  options: { readonly armedUntil?: number; readonly now?: number } = {},
): WakeVerdict {
  const { armedUntil = 0, now = Date.now() } = options;
  const text = textOf(utterance).trim().replaceAll(/\s+/g, ' ');
  if (text === '' || text.length > LONGEST_UTTERANCE) return { type: 'ignore' };
  const request = ADDRESSED.exec(text)?.[1];
  if (request !== undefined) {
    return WAKE_ONLY.test(request)
      ? { type: 'wake', armedUntil: now + FOLLOW_UP_MS }
      : { type: 'command', text: request, explicitWake: true };
  }
  // A clock that was set back must not keep VESK listening for longer.
  const isArmed = now < armedUntil && armedUntil - now <= FOLLOW_UP_MS;
  return isArmed ? { type: 'command', text, explicitWake: false } : { type: 'ignore' };
}
