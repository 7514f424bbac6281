// The soap client's library of blank cosmetic records. Each is an unissued draft: people fill it
// from actual evidence, and none is a government form or an approval.

import { deepFreeze } from '../../common/frozen.js';
import { BUSINESS_RECORDS } from './fernwick-cosmetics-templates/business-records.js';
import { type CosmeticRecordTemplate, make } from './fernwick-cosmetics-templates/make.js';
import { MANUFACTURING_RECORDS } from './fernwick-cosmetics-templates/manufacturing-records.js';
import { REGULATORY_RECORDS } from './fernwick-cosmetics-templates/regulatory-records.js';
import { SOURCES, type SourceKey } from './fernwick-cosmetics-templates/sources.js';

export {
  type CosmeticRecordTemplate,
  FERNWICK_TEMPLATE_PACK,
} from './fernwick-cosmetics-templates/make.js';

export const CANADIAN_SOURCES: Readonly<Record<SourceKey, string>> = deepFreeze(SOURCES);

export const FERNWICK_COSMETIC_TEMPLATES: readonly CosmeticRecordTemplate[] = deepFreeze(
  [...REGULATORY_RECORDS, ...MANUFACTURING_RECORDS, ...BUSINESS_RECORDS].map(make),
);

export const countCosmeticTemplates = (): number => FERNWICK_COSMETIC_TEMPLATES.length;

export const templateById = (id: string): CosmeticRecordTemplate | null =>
  FERNWICK_COSMETIC_TEMPLATES.find((template) => template.id === id) ?? null;
