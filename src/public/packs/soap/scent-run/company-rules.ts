// The node runs this module too.

import { deepFreeze } from '../../../common/frozen.js';
import { OIL_GRAMS_PER_BATCH, SCENT_GRAMS_PER_BATCH } from '../soap-formula/company-limits.js';

export const FERNWICK_SCENT_RULES = deepFreeze({
  schema: 'fernwick.scent-research.v1',
  scope: 'Fernwick (soap/cosmetics business)',
  batchCount: 3,
  oilGramsPerBatch: OIL_GRAMS_PER_BATCH,
  maxScentPerBatchGrams: SCENT_GRAMS_PER_BATCH,
  maxScentAcrossThreeBatchesGrams: 3 * SCENT_GRAMS_PER_BATCH,
  maxOilWeightFragrancePercent: 2.5,
  categoryReference:
    'Rinse-off bar soap; independently confirm applicable IFRA Category 9 for the actual product',
  approval: 'RESEARCH-ONLY',
} as const);
