// A batch as a request gives it. Only its outer structure must be valid; every other fault is
// reported as a blocker.

import { fieldsOf, listOf } from '../../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../../public/common/identifiers.js';
import { is } from '../../../../public/common/shapes.js';
import { demand, refusal } from '../../../common/refusal.js';

const MOST_MATERIALS = 80;

export type Batch = ReturnType<typeof screenBatch>;

export function screenBatch(given: unknown, servedOrganizationId: unknown) {
  const batch = demand(is.fields, given, 400, 'Real production batch data required');
  const idOf = (name: string): string =>
    demand(isUuidInAnyCase, batch[name], 400, `Invalid production ${name}`);
  const ids = {
    organizationId: idOf('organizationId'),
    productId: idOf('productId'),
    batchId: idOf('batchId'),
  };
  const { formula, quality, labels, compliance } = batch;
  const materials = listOf(batch.materials).map(fieldsOf);
  if (materials.length === 0 || ![formula, quality, labels, compliance].every(Boolean)) {
    throw refusal(400, 'Production BOM, formula, quality, labels and compliance are required');
  }
  if (materials.length > MOST_MATERIALS) {
    throw refusal(413, 'Manufacturing BOM has too many materials');
  }
  if (ids.organizationId !== servedOrganizationId) {
    throw refusal(403, 'Foreign organization production batch denied');
  }
  return {
    ids,
    materials,
    formula: fieldsOf(formula),
    physicalBatch: fieldsOf(batch.physicalBatch),
    quality: fieldsOf(quality),
    labels: fieldsOf(labels),
    compliance: fieldsOf(compliance),
    approvals: fieldsOf(batch.approvals),
  };
}

export interface ReleaseBlocker {
  readonly code: string;
  readonly detail: string;
}
