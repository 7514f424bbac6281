// The node runs this module too.

// What the node's voices and the pages that ask for speech have to agree on.

/** How many characters an answer has that VESK reads out. */
export const SPOKEN_ANSWER_LENGTH = { min: 10, max: 1400 } as const;

export const TRAINED_VESK_VOICE_ID = 'VESK_CUSTOM_V3_25pct';
