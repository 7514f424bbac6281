export const HOUR_MS = 60 * 60 * 1000;
export const DAY_MS = 24 * HOUR_MS;

/** A reading of a clock in the form that records, journals and receipts keep. */
export const isoTime = (milliseconds: number): string => new Date(milliseconds).toISOString();
