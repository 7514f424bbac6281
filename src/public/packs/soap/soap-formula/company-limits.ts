// The node runs this module too.

// The company's rule for every soap batch. It sits below what safety standards may allow, and a
// stricter limit of a supplier or standard always wins.

export const OIL_GRAMS_PER_BATCH = 1000;
export const SCENT_GRAMS_PER_BATCH = 25;

/** Sums of weighed grams may miss a limit by this much without being over it. */
export const SCENT_TOLERANCE_GRAMS = 0.0000001;
