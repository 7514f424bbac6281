// The list of the records that the member may read.

import { fieldsOf, listOf } from '../../common/fields.js';
import { type Infer, is } from '../../common/shapes.js';
import { statusOf } from '../../ui/node-calls.js';
import type { VaultAccess } from './vault-dialog.js';

const Row = is.object({
  id: is.id,
  classification: is.text(),
  updatedAt: is.anything,
  owner: is.boolean,
});
export type Row = Infer<typeof Row>;

export interface RecordList {
  /** The one that was changed last comes first. */
  readonly records: readonly Row[];
  /**
   * How many records of the whole organization the node can't read. Nobody knows whose they are, since
   * that stands in them.
   */
  readonly unreadable: number;
}

/** One damaged record makes the node refuse the list. The others are then asked for without it. */
export async function loadRecords({
  request,
  recordsPath,
}: Pick<VaultAccess, 'request' | 'recordsPath'>): Promise<RecordList> {
  const answer = await request(recordsPath).catch((error: unknown) => {
    if (statusOf(error) !== 500) throw error;
    return request(`${recordsPath}?readable`);
  });
  const { records, unreadable } = fieldsOf(answer);
  return {
    records: listOf(records).filter(Row),
    unreadable: typeof unreadable === 'number' ? unreadable : 0,
  };
}
