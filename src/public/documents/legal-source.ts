// A file of the maker organization's legal catalog, as the node describes it.

import { type Infer, is } from '../common/shapes.js';
import { DOCX_TYPE } from './document-entry.js';

/** The sources that are handed on as files and not as text, by their media type. */
export const ORIGINAL_EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ['application/pdf', 'pdf'],
  [DOCX_TYPE, 'docx'],
]);

const entryFields = {
  id: is.text(),
  title: is.text(),
  category: is.text(),
  classification: is.text(),
  filename: is.text(),
  relativePath: is.text(),
  originalOwner: is.text(),
  mime: is.text(),
  sha256: is.text(),
};

export const LegalSourceEntry = is.object(entryFields);
export type LegalSourceEntry = Infer<typeof LegalSourceEntry>;

/** One entry on its own. Only a Markdown or plain-text file has a `body`. */
export const LegalSource = is.object({
  ...entryFields,
  orgId: is.optional(is.text()),
  body: is.optional(is.nullable(is.text())),
});
export type LegalSource = Infer<typeof LegalSource>;
