// The node runs this module too.

// What the node and the pages on which people speak with VESK have to agree on.

/** How many characters an answer has that VESK reads out. */
export const SPOKEN_ANSWER_LENGTH = { min: 10, max: 1400 } as const;

/** Makes a request of a few letters long enough for the node. */
export const TO_VESK = 'To VESK: ';

export const TRAINED_VESK_VOICE_ID = 'VESK_CUSTOM_V3_25pct';
