// The node runs this module too.

import type { Fields } from '../../../common/fields.js';
import { readNumber, readSource, round, trimmed } from './reading.js';

/** Compares the fragrance in the measured, finished product with the limit a certificate names. */
export function assessFragranceUse(use: Fields) {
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
