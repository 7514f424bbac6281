// The node runs this module too.

import { readChoice, readNumber } from './reading.js';

/** What the solution's concentration counts: the alkali as it is weighed, or only what is pure. */
export type ConcentrationBasis = 'commercial-as-supplied' | 'active-alkali';

export interface AlkaliSettings {
  readonly superfatPercent?: unknown;
  readonly lyeConcentrationPercent?: unknown;
  readonly lyePurityPercent?: unknown;
  readonly lyeSolutionConcentrationBasis?: unknown;
}

/** The alkali and water to weigh, from the pure alkali that would saponify all of the oils. */
export function alkaliSolution(settings: AlkaliSettings, theoreticalGrams: number) {
  const superfatPercent = readNumber(settings.superfatPercent, 'Superfat percentage', 0, 30);
  const concentrationPercent = readNumber(
    settings.lyeConcentrationPercent,
    'Alkali solution concentration percentage',
    10,
    60,
  );
  const purityPercent = readNumber(
    settings.lyePurityPercent,
    'Alkali chemical purity percentage',
    50,
    100,
  );
  const targetGrams = theoreticalGrams * (1 - superfatPercent / 100);
  const commercialGrams = targetGrams / (purityPercent / 100);
  const basis = readChoice<ConcentrationBasis>(
    settings.lyeSolutionConcentrationBasis,
    ['commercial-as-supplied', 'active-alkali'],
    'commercial-as-supplied',
    'Lye concentration basis must be commercial-as-supplied or active-alkali',
  );
  const countedGrams = basis === 'active-alkali' ? targetGrams : commercialGrams;
  const solutionGrams = countedGrams / (concentrationPercent / 100);
  const waterGrams = solutionGrams - commercialGrams;
  if (waterGrams < 0) {
    throw new Error(
      'Requested active alkali solution concentration exceeds supplied alkali purity; impossible without enrichment',
    );
  }
  if (![theoreticalGrams, targetGrams, commercialGrams, waterGrams].every(Number.isFinite)) {
    throw new Error('Formula numerical overflow');
  }
  return {
    superfatPercent,
    concentrationPercent,
    purityPercent,
    basis,
    targetGrams,
    commercialGrams,
    waterGrams,
    activePercent: (targetGrams / solutionGrams) * 100,
    commercialPercent: (commercialGrams / solutionGrams) * 100,
  };
}
