// Which rotations have begun to replace files and not ended. While there is one, no node may start.

import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { hasErrorCode, namesIn, OWNER_FOLDER } from '../../common/files.js';
import type { Refusal } from '../../common/refusal.js';
import { refused } from './refused.js';

/** The folder of the journals, one for each organization, and of what they put aside. */
export const rotationsOf = (root: string): string => join(root, OWNER_FOLDER, 'org-key-rotations');

export const journalOf = (root: string, organizationId: string): string =>
  join(rotationsOf(root), `${organizationId}.json`);

const isJournalName = (name: string): boolean =>
  name.endsWith('.json') && isUuidInAnyCase(name.slice(0, -'.json'.length));

export const incomplete = (): Refusal =>
  refused('incomplete key rotation requires authenticated offline recovery', 503);

/** The names of the journals that exist now. */
export const listPendingOrgKeyRotations = async (root: string): Promise<readonly string[]> =>
  (await namesIn(rotationsOf(root))).filter(isJournalName);

export async function assertNoPendingOrgKeyRotations(root: string): Promise<true> {
  if ((await listPendingOrgKeyRotations(root)).length > 0) throw incomplete();
  return true;
}

/**
 * Throws while a rotation is pending. It is synchronous, because a node that has just begun to
 * listen must check this before it can answer its first request.
 */
export function refusePendingOrgKeyRotations(root: string): void {
  let names: readonly string[] = [];
  try {
    names = readdirSync(rotationsOf(root));
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
  }
  if (names.some(isJournalName)) throw incomplete();
}
