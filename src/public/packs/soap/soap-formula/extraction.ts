// The node runs this module too.

import type { Fields } from '../../../common/fields.js';
import { readNumber, round } from './reading.js';

/**
 * How much plant material has to be harvested for an amount of extract. The process loss is what is lost
 * after the extraction, in filtering and handling.
 */
export function calculateExtractionRequirement(requirement: Fields) {
  const extractGrams = readNumber(
    requirement.requiredExtractGrams,
    'Required extract grams',
    0.001,
    1_000_000,
  );
  const yieldPercent = readNumber(
    requirement.extractionYieldPercent,
    'Extraction yield %',
    0.001,
    100,
  );
  const lossPercent = readNumber(
    requirement.processLossPercent,
    'Post-extraction process loss %',
    0,
    99.9,
  );
  return {
    schema: 'fernwick.extraction-estimate.v1',
    harvestedInputGrams: round(extractGrams / ((yieldPercent / 100) * (1 - lossPercent / 100))),
    requiredExtractGrams: round(extractGrams),
    status: 'estimate-only',
    qualificationApproved: false,
  } as const;
}
