// The node runs this module too.

/** In bytes. The node ends the connection of whoever sends a longer signal in a meeting. */
export const LONGEST_MEETING_FRAME = 16_384;
