// The node runs this module too.

/**
 * The longest signalling message in a meeting, in bytes. The node closes the connection of anybody
 * who sends a longer one.
 */
export const LONGEST_MEETING_FRAME = 16_384;

/** Whoever comes to a full meeting is refused, so the page names the number to those who plan one. */
export const MOST_PARTICIPANTS = 6;
