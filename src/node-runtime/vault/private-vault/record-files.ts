// One organization's folder in the vault. Of a record only the verified heading stays in memory,
// for as long as its file stays the same; its content is read and verified at every use.

import { join } from 'node:path';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { namesIn, readTextFile, withPath } from '../../common/files.js';
import { refusal } from '../../common/refusal.js';
import { type RememberedFile, rememberFile } from '../../common/remembered-file.js';
import { openAuditList, type VaultEvent } from './audit-list.js';
import {
  headingOf,
  type RecordHeading,
  type VaultRecord,
  verifiedRecord,
} from './sealed-record.js';

const ENDING = '.json';
/** The approximate memory that one remembered heading takes. */
const HEADING_BYTES = 2048;

export type RecordFiles = ReturnType<typeof openRecordFiles>;

export function openRecordFiles(
  vaultFolder: string,
  organizationId: string,
  master: () => Promise<Buffer>,
) {
  const folder = join(vaultFolder, organizationId);
  const remembered = new Map<string, RememberedFile<RecordHeading>>();
  let auditList: ReturnType<typeof openAuditList> | undefined;

  function pathOf(id: string): string {
    if (!isUuidInAnyCase(organizationId) || !isUuidInAnyCase(id)) {
      throw refusal(400, 'Malformed private record identifier');
    }
    return join(folder, `${id}${ENDING}`);
  }

  async function fileOf(id: string): Promise<RememberedFile<RecordHeading>> {
    const key = await master();
    const file =
      remembered.get(id) ??
      rememberFile(pathOf(id), (text) => headingOf(verifiedRecord(key, text, organizationId, id)));
    remembered.set(id, file);
    return file;
  }

  async function audit(event: VaultEvent): Promise<void> {
    auditList ??= openAuditList(join(folder, 'audit.json'), await master());
    await auditList.append(event);
  }

  return {
    audit,
    /** Roughly how much memory it takes. */
    bytes: () => remembered.size * HEADING_BYTES + (auditList?.bytes() ?? 0),
    /** Fails when a record can't be read, unless `onUnreadable` takes the reason; the others then follow. */
    async headings(
      onUnreadable = (error: unknown): void => {
        throw error;
      },
    ): Promise<readonly RecordHeading[]> {
      const headings: RecordHeading[] = [];
      for (const name of await namesIn(folder)) {
        const id = name.slice(0, -ENDING.length);
        if (!name.endsWith(ENDING) || !isUuidInAnyCase(id)) continue;
        const file = await fileOf(id);
        try {
          const heading = await file.read();
          if (heading) headings.push(heading);
        } catch (error) {
          onUnreadable(error);
        }
      }
      return headings;
    },
    async get(id: string): Promise<VaultRecord> {
      const path = pathOf(id);
      const text = await readTextFile(path);
      if (text === null) throw refusal(404, 'Private record unavailable');
      const key = await master();
      return withPath(path, () => verifiedRecord(key, text, organizationId, id));
    },
    /**
     * Appends the event and only then saves the version. A kill or a full disk in between leaves an
     * entry for a change that was never answered, and never a change without its entry.
     */
    async save(record: VaultRecord, event: VaultEvent): Promise<void> {
      const file = await fileOf(record.id);
      await audit(event);
      await file.replace(JSON.stringify(record), headingOf(record));
    },
  };
}
