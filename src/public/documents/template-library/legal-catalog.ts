// The node's read-only catalog of the maker organization's legal files.

import { MAKER_ORGANIZATION } from '../../common/feature-organizations.js';
import { fieldsOf, listOf } from '../../common/fields.js';
import { sha256Of } from '../../common/sha256.js';
import { bearer, readReply, send } from '../../ui/node-calls.js';
import { LegalSource, LegalSourceEntry, mayUseLegalSources } from '../legal-source.js';
import type { TemplateLibraryOptions } from './options.js';

const UNAVAILABLE = 'Unable to retrieve templates';

export type LegalCatalog = ReturnType<typeof createLegalCatalog>;

export function createLegalCatalog({ workspace, account }: TemplateLibraryOptions) {
  const isMakerAdmin = (): boolean => mayUseLegalSources(account(), workspace());

  const get = (path: string): Promise<Response> =>
    send(`/api/orgs/${MAKER_ORGANIZATION.id}/legal-templates${path}`, {
      headers: bearer(account().token),
    });

  async function entries(): Promise<readonly LegalSourceEntry[]> {
    const reply = fieldsOf(await readReply(await get(''), UNAVAILABLE));
    if (
      reply.orgId !== MAKER_ORGANIZATION.id ||
      reply.schema !== 'wovent.krt.legal-source-catalog.v2'
    ) {
      throw new Error('Corporate template source identity mismatch');
    }
    return listOf(reply.entries).filter(LegalSourceEntry);
  }

  async function item({ id }: LegalSourceEntry): Promise<LegalSource> {
    const reply = await readReply(await get(`/${encodeURIComponent(id)}`), UNAVAILABLE);
    if (!LegalSource(reply)) throw new Error(UNAVAILABLE);
    return reply;
  }

  /** A source's own file, if it is still the one that the catalog describes. */
  async function sourceBinary({ id, sha256 }: LegalSourceEntry): Promise<Uint8Array<ArrayBuffer>> {
    if (!isMakerAdmin()) throw new Error('KRT owner/admin required');
    const response = await get(`/${encodeURIComponent(id)}?download=1`);
    if (!response.ok) throw new Error(`Read-only source retrieval rejected: ${response.status}`);
    const bytes = new Uint8Array(await response.arrayBuffer());
    if ((await sha256Of(bytes)) !== sha256)
      throw new Error('Original file checksum changed; reload and retry');
    return bytes;
  }

  return { isMakerAdmin, entries, item, sourceBinary };
}
