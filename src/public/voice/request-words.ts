// The words by which requests begin.

import { NAME_SPELLINGS } from './vesk-name.js';

export const QUESTION_WORD = '(?:whats?|which|whos?|whom|whose|when|wheres?|why|hows?)';
export const HELPING_VERB =
  '(?:is|are|was|were|do|does|did|has|have|had|can|could|will|would|should|may|must)';
/** What is asked for by other orders than those to stop. */
export const OTHER_ORDER =
  '(?:ask|assign|audit|build|check|compare|complete|coordinate|create|delegate|develop|draft|' +
  'explain|find|finish|fix|give|hire|investigate|list|make|organize|plan|prepare|produce|read|remind|' +
  'report|research|review|run|schedule|set up|show|start|summari[sz]e|tell|test|train|update|write)';
/** What may stand before all of them, with apostrophes or without. */
export const LEAD_IN =
  "(?:(?:please|pls|kindly|now|ok|okay|yes|so|and|then|just|also|well|go ahead and|let us|let'?s|" +
  '(?:can|could|will|would) you|you should|(?:i|we) (?:want|need|would like)(?: you)? to|' +
  "(?:i|we)'?d like(?: you)? to)[\\s,]+)*";
/** "Hey VESK, " */
export const ADDRESS = `(?:(?:hey|hi|hello|ok|okay)[\\s,]+)?(?:(?:${NAME_SPELLINGS.join('|')})\\b[\\s,.:;!?-]*)?`;
/** What the organization's manager is asked to do. */
export const WORK =
  '(?:create|build|draft|prepare|organize|coordinate|delegate|assign|run|complete|finish|fix|' +
  'implement|develop|research|investigate|audit|train|staff|hire|recruit|manage|handle|' +
  'take care of|set up|schedule|make|produce|generate|review|test|deploy|update|automate)';
