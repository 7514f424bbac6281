// The words by which requests begin.

export const QUESTION_WORD = '(?:whats?|which|whos?|whom|whose|when|wheres?|why|hows?)';
export const HELPING_VERB =
  '(?:is|are|was|were|do|does|did|has|have|had|can|could|will|would|should|may|must)';
/** What is asked for by other orders than those to stop. */
export const OTHER_ORDER =
  '(?:ask|assign|audit|build|check|compare|complete|coordinate|create|delegate|develop|draft|' +
  'explain|find|finish|fix|give|hire|investigate|list|make|organize|plan|prepare|produce|read|remind|' +
  'report|research|review|run|schedule|set up|show|start|summari[sz]e|tell|test|train|update|write)';
/** What may stand before all of them. */
export const LEAD_IN =
  '(?:(?:please|now|ok|okay|so|and|then|just|well|(?:can|could|would|will) you|let us|lets|' +
  '(?:i|we) (?:want|need|would like)(?: you)? to|(?:id|wed) like(?: you)? to)[\\s,]+)*';
