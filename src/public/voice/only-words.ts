// Tells which requests plainly want nothing but words.
//
// VESK can do no more than answer "Add milk to the shopping list" or "Can we move practice to six?", and a
// language model may claim that it is done. So below each answer stands that nothing was, unless the request is a
// single question, a wish for a text or a greeting.

import { plain } from './organization-names.js';
import { HELPING_VERB, QUESTION_WORD } from './request-words.js';
import { NAME_SPELLINGS } from './vesk-name.js';

const POLITE = `(?:${[
  'please|now|hi|hello|hey|bye|good (?:morning|afternoon|evening|night)',
  'thanks?(?: you)?(?: (?:so|very) much)?',
  ...NAME_SPELLINGS,
].join('|')})(?:[\\s,.!]+|$)`;

/** "Can we move it", "Is it possible to move it" and "Why don't you move it" may be orders. */
const MAY_ORDER = '\\b(?:can|could|will you|would|may|mind|possible|ok|okay|dont|about)\\b';
/** Not "What a mess", "Do the dishes" and "When he comes, tell him". */
const QUESTION =
  `(?!when|how about|what about|why dont|what an?\\b)${QUESTION_WORD} |when(?:s| ${HELPING_VERB}) |` +
  `(?!.*${MAY_ORDER})(?:(?:is|are|was|were|does|did|should|will|(?:do|have) (?:i|we|you|they)) |.*\\?$)`;
const WISH =
  '(?:(?:can|could|will|would) you (?:please )?)?' +
  '(?:(?:tell|show) (?:me|us)|give (?:me|us)(?= .*\\b(?:advice|examples?|ideas?|recipes?|tips?)\\b)|explain(?! to)|describe|suggest|translate|write (?:me |us )?an?)' +
  '(?!.* (?:and|then|when|send|e-?mail|message|reminder)\\b) ';

const ONLY_WORDS = new RegExp(`^(?:${POLITE})*(?:$|(?=[^.,:;!?]*[.!?]*$)(?:${QUESTION}|${WISH}))`);

export function wantsOnlyWords(request: string): boolean {
  // Without its apostrophe, "We're out of milk" would begin like the question "Were we late?"
  const text = request.replaceAll(/['\u2019]re\b/gi, ' are');
  return ONLY_WORDS.test(plain(text).trim().replaceAll(/\s+/g, ' '));
}
