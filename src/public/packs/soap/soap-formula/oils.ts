// The node runs this module too.

import { fieldsOf } from '../../../common/fields.js';
import { OIL_GRAMS_PER_BATCH } from './company-limits.js';
import { readChoice, readNumber, readOptionalNumber, readSource, sum, trimmed } from './reading.js';

export type MassBasis = 'per-batch' | 'run-total';

/** Reads the oils as entered. Their numbers may be text. */
export function readOils(lines: readonly unknown[], lyeType: string) {
  const names = new Set<string>();
  return lines.map((line, index) => {
    const fields = fieldsOf(line);
    const name = trimmed(fields.name);
    if (name.length < 2 || name.length > 120) {
      throw new Error(`Oil ${index + 1} needs a recognizable name`);
    }
    const key = name.toLowerCase();
    if (names.has(key)) {
      throw new Error(`Duplicate oil line: ${name}; check for accidental duplicate weights`);
    }
    names.add(key);
    return {
      name,
      grams: readNumber(fields.grams, `${name} grams`, 0.001, 1_000_000),
      /** Grams of the chosen alkali that saponify one gram of this oil. */
      sapGramsPerGram: readNumber(fields.sapGramsPerGram, `${name} ${lyeType} SAP g/g`, 0.001, 1),
      sapSource: readSource(fields.sapSource, `${name} SAP`),
      costPerKg: readOptionalNumber(fields.costPerKg, `${name} CAD cost/kg`, 0, 1_000_000),
    };
  });
}

export type Oil = ReturnType<typeof readOils>[number];

/** Whether the oils were entered for one batch or for the whole run; their mass has to agree. */
export function oilMassBasis(
  requested: unknown,
  oils: readonly Oil[],
  batchCount: number,
): MassBasis {
  const inputGrams = sum(oils.map(({ grams }) => grams));
  const basis = readChoice(
    requested,
    ['auto', 'per-batch', 'run-total'],
    'auto',
    'Oil weight basis must be per-batch or run-total',
  );
  const matches = (grams: number) => Math.abs(inputGrams - grams) <= 0.000001;
  const isOneBatch = matches(OIL_GRAMS_PER_BATCH);
  const isWholeRun = matches(OIL_GRAMS_PER_BATCH * batchCount);
  if (basis === 'auto') {
    if (isOneBatch) return 'per-batch';
    if (isWholeRun) return 'run-total';
    throw new Error(
      'Fernwick soap batch mass mismatch: use 1000g oils per batch or exactly 1000g × batchCount for run-total',
    );
  }
  if (basis === 'per-batch' ? isOneBatch : isWholeRun) return basis;
  throw new Error('Fernwick requires 1000g oils per single batch, 2000g double, or 3000g triple');
}
