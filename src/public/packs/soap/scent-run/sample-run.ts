// The node runs this module too.

import { deepFreeze } from '../../../common/frozen.js';

/** SAP values are grams of NaOH for one gram of oil. */
const oil = (name: string, grams: number, sapGramsPerGram: number) => ({
  name,
  grams,
  sapGramsPerGram,
  sapSource: 'Illustrative published SAP; actual supplier lot NOT VERIFIED',
});

const scent = (
  id: string,
  name: string,
  components: readonly (readonly [name: string, grams: number])[],
) => ({
  id,
  name,
  components: components.map(([material, grams]) => ({
    name: material,
    grams,
    supplierSource: 'R&D concept—supplier/IFRA unverified',
  })),
});

/** Three scents on one recipe, each with all the scent that its batch may hold. */
export const SCENT_CONCEPT_TRIPLE = deepFreeze({
  name: 'Fernwick Three Scent Concepts — 3×1000g oil trial',
  oils: [
    oil('Olive oil', 600, 0.135),
    oil('Coconut oil 76 degree', 250, 0.183),
    oil('Shea butter', 150, 0.128),
  ],
  superfatPercent: 5,
  lyePurityPercent: 97,
  lyeConcentrationPercent: 33,
  scentBatches: [
    scent('EVERGREEN', 'Evergreen Forest', [
      ['Cedar accord', 12],
      ['Fir accord', 8],
      ['Lavender accord', 5],
    ]),
    scent('MEADOW', 'Lavender Meadow', [
      ['Lavender accord', 14],
      ['Herbal accord', 6],
      ['Cedar accord', 5],
    ]),
    scent('GROVE', 'Orange Grove', [
      ['Sweet orange accord', 12],
      ['Herbal accord', 7],
      ['Cedar accord', 6],
    ]),
  ],
});

export type SampleScentBatch = (typeof SCENT_CONCEPT_TRIPLE.scentBatches)[number];
