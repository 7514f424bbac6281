// Which failures pass by themselves. The retry rule knows that by the words of a refusal alone, and some
// refusals, whose words are fixed, use the wrong ones.

/** Troubles of a moment that don't name one of the rule's words. */
const PASSING = [
  /cannot allocate sufficient RAM/,
  /Provider could not be reached/,
  // A service that is starting, overloaded, or behind a gateway that can't reach it.
  /\bHTTP (?:0|408|502|503|504)\b/,
];

/** "Unavailable" until somebody sets the model up again. */
const LASTING = /\((?:ModelFileMissing|ModelFileDamaged|ModelSetupDamaged)\)/;

/** What to hand to the retry rule for a failure with this text. */
export function wordsForRetry(error: string): string {
  if (LASTING.test(error)) return 'The language model must be set up again';
  return PASSING.some((words) => words.test(error)) ? `temporarily: ${error}` : error;
}
