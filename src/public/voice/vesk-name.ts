// The node runs this module too.

// How recognizers write the assistant's name.

/** Spellings that begin no English word, so they can be taken off the front of any request. */
export const NAME_SPELLINGS: readonly string[] = ['vesk', 'vesc', 'vesque', 'vask'];

/**
 * What may wake the assistant. The offline recognizer only writes words that it knows, and these come
 * closest to the name. Hardly a sentence begins with one of them, but for some phrases with "best".
 */
export const WAKE_SPELLINGS: readonly string[] = [
  ...NAME_SPELLINGS,
  'vest',
  'desk',
  'best(?! (?:of|regards|wishes|not|before|case|practice)\\b)',
];
