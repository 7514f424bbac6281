// The node runs this module too.

// How recognizers write the assistant's name.

/** Spellings that begin no English word, so they can be taken off the front of any request. */
export const NAME_SPELLINGS: readonly string[] = ['vesk', 'vesc', 'vesque', 'vask'];

/**
 * What may wake the assistant. The offline recognizer writes only words that it knows, so two surnames
 * are among them that sound like the name. None is an English word: a sentence that begins with one,
 * such as "Best if we tell him on Friday", would be taken for a request and kept for everybody to read.
 */
export const WAKE_SPELLINGS: readonly string[] = [...NAME_SPELLINGS, 'vaske', 'beske'];
