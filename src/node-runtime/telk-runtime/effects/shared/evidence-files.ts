// How the services read and write their files on a running node.

import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type Fields, fieldsOf } from '../../../../public/common/fields.js';
import { publishFile, readTextFile, replaceFile } from '../../../common/files.js';
import type { LoadedOrganization } from '../../../workspace/organization-loader.js';
import { openFile, sealedPath, sealFile, type Wording } from './sealed-file.js';
import type { Ledger, TaskFiles } from './sealed-stores.js';

type Keyed = Pick<LoadedOrganization, 'orgId' | 'key'>;

/**
 * Creates a file in an organization's folder, whole or not at all; fails with EEXIST when it is
 * there. It is written one folder up: a key rotation refuses every unknown name in that folder.
 */
export const createOnce = (path: string, content: object): Promise<void> =>
  publishFile(path, JSON.stringify(content), join(dirname(path), '..', `${randomUUID()}.tmp`));

export function taskFile(root: string, store: TaskFiles, organization: Keyed, graphTaskId: string) {
  const place = { organizationId: organization.orgId, graphTaskId };
  const path = join(root, sealedPath(store, place));
  return {
    path,

    /** Completes with the file as it was written. */
    async create(record: object, fields: object): Promise<Fields> {
      const plain = JSON.stringify(record);
      const file = sealFile(store, organization.key, plain, { ...place, ...fields });
      await createOnce(path, file);
      return file;
    },

    /** Fails with ENOENT when there is none. */
    async read(wording: Wording): Promise<{ readonly file: Fields; readonly record: Fields }> {
      const file = fieldsOf(JSON.parse(await readFile(path, 'utf8')));
      const { records } = openFile(store, organization.key, place, file, wording);
      return { file, record: fieldsOf(records[0]) };
    },
  };
}

/** Whoever saves must hold the organization's lock from the read until the save. */
export function openLedger(
  root: string,
  store: Ledger,
  wording: Wording & { readonly full: () => Error },
) {
  const pathOf = (organizationId: string) => join(root, sealedPath(store, { organizationId }));
  return {
    async read({ orgId: organizationId, key }: Keyed): Promise<readonly Fields[]> {
      const text = await readTextFile(pathOf(organizationId));
      if (text === null) return [];
      return openFile(store, key, { organizationId }, fieldsOf(JSON.parse(text)), wording).records;
    },

    async save({ orgId: organizationId, key }: Keyed, records: readonly object[]): Promise<void> {
      if (records.length > store.mostRecords) throw wording.full();
      const file = sealFile(store, key, JSON.stringify(records), { organizationId });
      await replaceFile(pathOf(organizationId), JSON.stringify(file));
    },
  };
}
