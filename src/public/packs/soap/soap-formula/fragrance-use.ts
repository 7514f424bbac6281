// The node runs this module too.

import { readNumber, readSource, round, trimmed } from './reading.js';

interface FragranceUse {
  readonly fragranceGrams?: unknown;
  readonly measuredFinishedProductGrams?: unknown;
  readonly maximumPermittedPercent?: unknown;
  readonly certificateReference?: unknown;
  readonly category?: unknown;
}

/** Compares the fragrance in the measured, finished product with the limit a certificate names. */
export function assessFragranceUse(use: FragranceUse) {
  const grams = readNumber(use.fragranceGrams, 'Fragrance grams', 0, 1_000_000);
  const finishedGrams = readNumber(
    use.measuredFinishedProductGrams,
    'Actual finished product mass',
    0.001,
    10_000_000,
  );
  const limit = readNumber(use.maximumPermittedPercent, 'Verified category limit %', 0, 100);
  const document = readSource(use.certificateReference, 'Supplier IFRA certificate');
  const category = trimmed(use.category);
  if (category.length < 3) {
    throw new Error('Exact supplier-defined IFRA product category is required');
  }
  const actualPercent = (grams / finishedGrams) * 100;
  return {
    schema: 'fernwick.fragrance-review.v1',
    category,
    document,
    actualPercent: round(actualPercent, 5),
    maximumPermittedPercent: limit,
    withinEnteredLimit: actualPercent <= limit + 1e-10,
    approval: false,
    reviewState: 'requires-human-IFRA-and-label-verification',
  } as const;
}
