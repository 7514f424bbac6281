// The node runs this module too.

// Which lots in stock would cover a need, those that expire first being used first. A proposal for
// people: it reserves nothing and buys nothing.

import { type Fields, fieldsOf, textOrEmpty } from '../../../common/fields.js';
import { is } from '../../../common/shapes.js';
import { compareTexts } from '../../../common/text.js';
import { readNumber, round, trimmed } from './reading.js';

/** YYYY-MM-DD */
const DATE = /^\d{4}-(?:0[1-9]|1[0-2])-(?:0[1-9]|[12]\d|3[01])$/;

const Requirements = is.list(is.anything, { max: 500 });
const Lots = is.list(is.anything, { max: 10_000 });

/** A material's lots, those that expire first at the front. */
function readLots(given: readonly Fields[], materialId: string) {
  const lots = given
    .map(({ lotId, availableGrams, expiresAt }) => ({
      lotId: trimmed(lotId),
      availableGrams: readNumber(availableGrams, 'Lot stock grams', 0, 100_000_000),
      expiresAt: textOrEmpty(expiresAt),
    }))
    .sort((a, b) => compareTexts(a.expiresAt, b.expiresAt) || compareTexts(a.lotId, b.lotId));
  if (lots.some(({ lotId, expiresAt }) => lotId === '' || !DATE.test(expiresAt))) {
    throw new Error(
      'Each material lot requires lot ID and valid YYYY-MM-DD expiry for FEFO planning',
    );
  }
  if (new Set(lots.map(({ lotId }) => lotId)).size < lots.length) {
    throw new Error(`Duplicate inventory lot ID for ${materialId}`);
  }
  return lots;
}

function allocate(requiredGrams: number, lots: ReturnType<typeof readLots>) {
  const proposals: { lotId: string; proposedGrams: number; expiresAt: string }[] = [];
  let outstanding = requiredGrams;
  for (const { lotId, availableGrams, expiresAt } of lots) {
    // A remainder too small to be shown comes from rounding and needs no further lot.
    if (round(outstanding) === 0) break;
    const grams = Math.min(outstanding, availableGrams);
    const proposedGrams = round(grams);
    if (proposedGrams === 0) continue;
    proposals.push({ lotId, proposedGrams, expiresAt });
    outstanding -= grams;
  }
  return { proposals, shortageGrams: round(Math.max(0, outstanding)) };
}

/** A lot that expires on the day by which it is needed can still be used. */
export function planMRP({ requirements = [], lots = [], needByDate }: Fields) {
  if (!Requirements(requirements) || !Lots(lots)) {
    throw new Error('Requirements and lots must be bounded arrays');
  }
  if (typeof needByDate !== 'string' || !DATE.test(needByDate)) {
    throw new Error(
      'An exact YYYY-MM-DD need-by date is required; expired lots may not be reserved',
    );
  }
  const stock = new Map<unknown, Fields[]>();
  for (const lot of lots) {
    const fields = fieldsOf(lot);
    const sameMaterial = stock.get(fields.materialId);
    if (sameMaterial) sameMaterial.push(fields);
    else stock.set(fields.materialId, [fields]);
  }
  const planned = new Set<string>();
  return {
    schema: 'fernwick.mrp-estimate.v1',
    status: 'planning-only',
    purchaseAuthorized: false,
    inventoryTransactionsPosted: false,
    needByDate,
    requirements: requirements.map((requirement) => {
      const fields = fieldsOf(requirement);
      const materialId = trimmed(fields.materialId);
      if (materialId === '' || materialId.length > 120) throw new Error('Material ID required');
      if (planned.has(materialId)) {
        throw new Error(`Duplicate material requirement: ${materialId}`);
      }
      planned.add(materialId);
      const requiredGrams = readNumber(
        fields.requiredGrams,
        `${materialId} required grams`,
        0.001,
        100_000_000,
      );
      const ownLots = readLots(stock.get(materialId) ?? [], materialId);
      const usable = ownLots.filter(({ expiresAt }) => expiresAt >= needByDate);
      const { proposals, shortageGrams } = allocate(requiredGrams, usable);
      return {
        materialId,
        requiredGrams: round(requiredGrams),
        proposedFEFO: proposals,
        shortageGrams,
        inventoryTransactionsPosted: false,
      } as const;
    }),
  } as const;
}
