// Where the client keeps its manuals, as `soapClient` in organizations.json says it.

import { NOT_CONFIGURED, readFeatureOrganization } from '../../../common/feature-organizations.js';
import { fieldsOf } from '../../../common/fields.js';
import { isSha256Hex } from '../../../common/identifiers.js';
import { textOf } from '../../../common/text.js';
import organizations from '../../../organizations.json' with { type: 'json' };

/**
 * Takes unchecked JSON, so the values are read through helpers instead of being cast. The returned
 * functions keep the folder and digests read here; a later change of the configuration does not
 * reach them.
 */
export function readSoapClientSettings(entry: unknown) {
  const { manualsFolder, productStudio, manualDigests } = fieldsOf(entry);
  const folder = textOf(manualsFolder);
  // Taken from the folder's own spelling, not from the machine that runs this: 'D:\Soap' gives a
  // backslash, '/srv/soap' or plain 'soap' a slash.
  const separator = folder.includes('\\') ? '\\' : '/';
  return {
    client: readFeatureOrganization(entry),
    productStudio: textOf(productStudio) || NOT_CONFIGURED,

    pathOf(manual: string): string {
      // Without a folder the result is a notice to display, not a path that can be opened.
      if (!folder) return `${manual} (folder ${NOT_CONFIGURED})`;
      // A folder that already ends in a separator gets no second one: 'D:\Soap\' and 'D:\Soap'
      // lead to the same path.
      return /[/\\]$/.test(folder) ? folder + manual : folder + separator + manual;
    },

    /** Windows prints digests in capitals. */
    digestOf(manual: string): string | undefined {
      const digest = textOf(fieldsOf(manualDigests)[manual]).toLowerCase();
      // A missing or malformed digest comes out as undefined, so a caller can't quote it by
      // mistake as a real checksum.
      return isSha256Hex(digest) ? digest : undefined;
    },
  };
}

export type SoapClientSettings = ReturnType<typeof readSoapClientSettings>;

/**
 * Read once, when the module loads.
 */
export const SOAP_CLIENT_SETTINGS = readSoapClientSettings(fieldsOf(organizations).soapClient);
