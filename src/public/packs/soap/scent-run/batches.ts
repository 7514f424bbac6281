// The node runs this module too.

import { fieldsOf } from '../../../common/fields.js';
import { SCENT_GRAMS_PER_BATCH, SCENT_TOLERANCE_GRAMS } from '../soap-formula/company-limits.js';
import { numberOf, sum, trimmed } from '../soap-formula/reading.js';

/** Reads a batch as entered, whose grams may be text, and adds its id to those taken. */
export function readScentBatch(batch: unknown, takenIds: Set<string>) {
  const fields = fieldsOf(batch);
  const id = trimmed(fields.id);
  const name = trimmed(fields.name);
  const idKey = id.toLowerCase();
  if (id.length < 2 || name.length < 3 || takenIds.has(idKey)) {
    throw new Error('Each scent batch needs a distinct ID and descriptive name');
  }
  takenIds.add(idKey);
  const given = fields.components;
  if (!Array.isArray(given) || given.length === 0 || given.length > 20) {
    throw new Error(`Scent ${id} must have 1–20 component lines`);
  }
  const materials = new Set<string>();
  const components = given.map((component) => readComponent(component, id, materials));
  const scentGrams = sum(components.map(({ grams }) => grams));
  if (scentGrams > SCENT_GRAMS_PER_BATCH + SCENT_TOLERANCE_GRAMS) {
    throw new Error(`A single 1000g-oil batch exceeds the Fernwick 25g scent limit: ${id}`);
  }
  return { id, name, components, scentGrams };
}

function readComponent(component: unknown, id: string, taken: Set<string>) {
  const fields = fieldsOf(component);
  const material = trimmed(fields.name);
  const key = material.toLowerCase();
  if (material.length < 2 || material.length > 110 || taken.has(key)) {
    throw new Error(`Missing or duplicate scent material within ${id}`);
  }
  taken.add(key);
  const grams = numberOf(fields.grams);
  if (grams === null || grams < 0.000001 || grams > 75) throw new Error('Invalid material grams');
  const supplierSource = trimmed(fields.supplierSource);
  if (supplierSource.length < 7 || supplierSource.length > 300) {
    throw new Error('Document scent supplier status, even if unverified');
  }
  return { material, grams, supplierSource };
}

export type ScentBatch = ReturnType<typeof readScentBatch>;
