// Which failures pass by themselves. The retry rule knows that by words alone, and not all refusals use them.

import { codeOf } from '../../../public/common/refusal-codes.js';
import { messageOf } from '../../../public/common/text.js';
import { isRefusal } from '../../common/refusal.js';

/** What to hand to the retry rule for what ended an attempt. */
export function wordsForRetry(cause: unknown): string {
  const words = messageOf(cause);
  if (!isRefusal(cause)) return words;
  // "Unavailable" until somebody sets it up again.
  if (codeOf(cause) === 'VESK_MODEL_SETUP') return 'The language model must be set up again';
  return cause.isPassing ? `temporarily: ${words}` : words;
}
