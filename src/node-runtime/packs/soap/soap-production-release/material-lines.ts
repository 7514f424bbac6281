// Checks each line of the bill of materials against the organization's own stock and supplier
// files.

import { type Fields, fieldsOf, listOf } from '../../../../public/common/fields.js';
import { type Infer, is } from '../../../../public/common/shapes.js';
import { textOf } from '../../../../public/common/text.js';
import { numberOf } from '../../../../public/packs/soap/soap-formula/reading.js';
import type { ReleaseBlocker } from './batch.js';

export const ProductionSourceRegister = is.object({
  schema: is.oneOf('wovent.telk.fernwick-real-production-source-register.v1'),
  organizationId: is.anything,
  ownerInventory: is.list(is.anything),
  vendorDocuments: is.list(is.anything),
  sourceHashes: (value): value is unknown => value !== undefined && value !== null,
});
export type ProductionSourceRegister = Infer<typeof ProductionSourceRegister>;

export const MaterialRole = is.oneOf('oil', 'fragrance', 'alkali', 'additive');
const InventoryId = is.text({ pattern: /^FW-\d{4}$/ });
const LotId = is.text({ min: 1, max: 120 });
const Percentage = is.number({ min: 0, max: 100 });
const SAME_LIMIT = 0.00001;

export const isMass = (value: unknown): value is number => is.number()(value) && value > 0;

export type MaterialLine = ReturnType<typeof readMaterialLines>[number];

export function readMaterialLines(
  materials: readonly Fields[],
  register: ProductionSourceRegister,
) {
  const inventory = register.ownerInventory.map(fieldsOf);
  const documents = register.vendorDocuments.map(fieldsOf);
  return materials.map((given, position) => {
    const { inventoryId } = given;
    const limit = numberOf(given.ifraCategory9LimitPercent);
    const ofItem = documents.filter(({ ownerInventoryId }) => ownerInventoryId === inventoryId);
    return {
      given,
      inventoryId: textOf(inventoryId) || 'missing',
      /** Absent when the register doesn't know the item. */
      stock: inventory.find((item) => InventoryId(inventoryId) && item.inventoryId === inventoryId),
      isRepeated: materials.findIndex((line) => line.inventoryId === inventoryId) < position,
      grams: numberOf(given.grams) ?? 0,
      /** The declared IFRA limit in percent, also when it came as text; null unless it is one. */
      limit: Percentage(limit) ? limit : null,
      /** For each supplier file that the line names, the register's entries about it and this item. */
      papers: listOf(given.documentEvidence)
        .map(fieldsOf)
        .map(({ sha256 }) =>
          ofItem.filter(({ actualFileSha256 }) => is.digest(sha256) && actualFileSha256 === sha256),
        ),
    };
  });
}

const papersOfType = ({ papers }: MaterialLine, type: string): Fields[] =>
  papers.flat().filter(({ docType }) => docType === type);

function contradictsCertificates(line: MaterialLine): boolean {
  const { limit } = line;
  const certified = papersOfType(line, 'IFRA')
    .map((paper) => paper.parseOnlyIFRACategory9MaxPercent)
    .filter(is.number());
  return (
    limit !== null &&
    certified.length > 0 &&
    !certified.some((maximum) => Math.abs(maximum - limit) < SAME_LIMIT)
  );
}

function lacksAttestation({ given }: MaterialLine): boolean {
  const { stockLot, sourceIdentity, supplierCompliance } = fieldsOf(given.evidence);
  return !(stockLot && sourceIdentity && supplierCompliance);
}

type Rule = (line: MaterialLine) => boolean;

const forFragrance =
  (rule: Rule): Rule =>
  (line) =>
    line.given.role === 'fragrance' && rule(line);

/** By code, in the order in which they are reported. */
const LINE_RULES: Readonly<Record<string, Rule>> = {
  BOTTLE_IDENTITY_UNRESOLVED: ({ stock }) => stock?.bottleNameNeedsVerification === true,
  INVALID_ACTUAL_WEIGHED_MASS: ({ given }) => !isMass(given.grams),
  UNKNOWN_MATERIAL_ROLE: ({ given }) => !MaterialRole(given.role),
  DUPLICATE_STOCK_LOT_BOM: ({ isRepeated }) => isRepeated,
  OWNED_STOCK_LOT_MISSING: ({ given: { ownedLotId } }) =>
    !LotId(ownedLotId) || ownedLotId === 'UNVERIFIED',
  EXACT_SUPPLIER_SKU_MISSING: ({ given }) => !is.text({ min: 1 })(given.supplierSku),
  SUPPLIER_DOCUMENT_LINK_MISSING: ({ papers }) => papers.length === 0,
  SUPPLIER_FILE_HASH_UNMATCHED: ({ papers }) => papers.some((found) => found.length === 0),
  ACTUAL_FRAGRANCE_IFRA_CERTIFICATE_MISSING: forFragrance(
    (line) => papersOfType(line, 'IFRA').length === 0,
  ),
  IFRA_CATEGORY_9_LIMIT_MISSING: forFragrance(({ limit }) => limit === null),
  IFRA_LIMIT_CONFLICTS_WITH_SOURCE_PDF: forFragrance(contradictsCertificates),
  FRAGRANCE_ALLERGEN_SOURCE_MISSING: forFragrance(
    (line) => papersOfType(line, 'ALLERGEN').length === 0,
  ),
  INDEPENDENT_SUPPLIER_LOT_ATTESTATIONS_MISSING: lacksAttestation,
};

export function lineBlockers(line: MaterialLine): ReleaseBlocker[] {
  const codes = line.stock
    ? Object.keys(LINE_RULES).filter((code) => LINE_RULES[code]?.(line))
    : ['UNKNOWN_STOCK_ITEM'];
  return codes.map((code) => ({ code, detail: line.inventoryId }));
}
