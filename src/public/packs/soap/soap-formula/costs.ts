// The node runs this module too.

import type { Oil } from './oils.js';
import { readOptionalNumber } from './reading.js';

/** Prices in CAD. Labour and overhead are for the whole run. */
export interface RunPrices {
  readonly lyeCostPerKg?: unknown;
  readonly fragranceCostPerKg?: unknown;
  readonly botanicalCostPerKg?: unknown;
  readonly additiveCostPerKg?: unknown;
  readonly packagingCostPerUnit?: unknown;
  readonly labourCost?: unknown;
  readonly overheadCost?: unknown;
}

interface RunQuantities {
  readonly oils: readonly Oil[];
  readonly alkaliGrams: number;
  readonly fragranceGrams: number;
  readonly botanicalGrams: number;
  readonly additiveGrams: number;
  readonly plannedUnits: number | null;
}

const readPrice = (value: unknown, label: string) => readOptionalNumber(value, label, 0, 1_000_000);

/** What the run costs, or null while a price that it needs is missing. */
export function runCost(prices: RunPrices, run: RunQuantities): number | null {
  const material = (grams: number, price: unknown, label: string) => ({
    grams,
    costPerKg: grams === 0 ? 0 : readPrice(price, label),
  });
  // All prices are read before a missing one ends the calculation, so that an invalid price is
  // always reported.
  const materials = [
    ...run.oils,
    { grams: run.alkaliGrams, costPerKg: readPrice(prices.lyeCostPerKg, 'Alkali cost/kg CAD') },
    material(run.fragranceGrams, prices.fragranceCostPerKg, 'Fragrance cost/kg CAD'),
    material(run.botanicalGrams, prices.botanicalCostPerKg, 'Botanical cost/kg CAD'),
    material(run.additiveGrams, prices.additiveCostPerKg, 'Functional additives cost/kg CAD'),
  ];
  const unitPackaging =
    run.plannedUnits === null ? 0 : readPrice(prices.packagingCostPerUnit, 'Packaging/unit CAD');
  const labour = readPrice(prices.labourCost, 'Batch labour CAD');
  const overhead = readPrice(prices.overheadCost, 'Batch overhead CAD');

  let materialCost = 0;
  for (const { grams, costPerKg } of materials) {
    if (costPerKg === null) return null;
    materialCost += (grams * costPerKg) / 1000;
  }
  if (unitPackaging === null || labour === null || overhead === null) return null;
  return materialCost + labour + overhead + (run.plannedUnits ?? 0) * unitPackaging;
}
