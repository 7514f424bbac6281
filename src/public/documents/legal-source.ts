// A file of the maker organization's legal catalog, as the node describes it.

import { isFeatureOrganization, MAKER_ORGANIZATION } from '../common/feature-organizations.js';
import { DOCX_TYPE } from '../common/media-types.js';
import { isOwnerOrAdmin } from '../common/roles.js';
import { type Infer, is } from '../common/shapes.js';
import type { AccountApi, LocalWorkspace } from '../ui/page.js';
import { roleIn } from '../ui/roles.js';

/**
 * Whether the member may use the legal sources: only the maker organization's owner and admins may,
 * and only while it is the active organization.
 */
export const mayUseLegalSources = (
  account: AccountApi,
  workspace: LocalWorkspace | null,
): boolean =>
  isFeatureOrganization(MAKER_ORGANIZATION, workspace) &&
  isOwnerOrAdmin(roleIn(account, workspace));

/**
 * The media types of those sources that are passed on as files and not as text, with their
 * extensions.
 */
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

/** The answer to a request for a single entry. Only a Markdown or plain-text file has a `body`. */
export const LegalSource = is.object({
  ...entryFields,
  orgId: is.optional(is.text()),
  body: is.optional(is.nullable(is.text())),
});
export type LegalSource = Infer<typeof LegalSource>;
