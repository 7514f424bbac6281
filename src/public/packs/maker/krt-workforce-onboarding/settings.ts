// Where the maker keeps its registers, as `maker` in organizations.json says it.

import { readFeatureOrganization } from '../../../common/feature-organizations.js';
import { fieldsOf } from '../../../common/fields.js';
import { textOf } from '../../../common/text.js';
import organizations from '../../../organizations.json' with { type: 'json' };

/** A register that is not set is the empty text. */
export const readMakerSettings = (entry: unknown) => ({
  maker: readFeatureOrganization(entry),
  workforceRegister: textOf(fieldsOf(entry).workforceRegister),
  softwareRegister: textOf(fieldsOf(entry).softwareRegister),
});

export const MAKER_SETTINGS = readMakerSettings(fieldsOf(organizations).maker);
