// What the log says about a workspace that can't be read. Nothing mends it by itself, since a change that
// was left out would be missing for good.

import { logFailure } from '../../common/log.js';

/** By the path of a room, the identity of the file whose damage the log has named already. */
const named = new Map<string, string | null>();

export const damagedChange = (place: number, total: number): string =>
  `change ${place} of ${total} can't be opened`;

export const damageText = (path: string, what: string): string =>
  `Damaged: ${path}: ${what}. New devices can't open this workspace, and AI employees can't work in it. "Mend a damaged workspace" in docs/backup.md says what to do.`;

/** Most likely the key is damaged, and nobody may move the sound workspace away for it. */
export const wrongKeyText = (accounts: string, path: string): string =>
  `Damaged: ${accounts} or ${path}: the organization's key in the accounts doesn't open its workspace. Stop Wovent, leave the workspace where it is, and take the accounts from your latest backup first. "When a key doesn't fit" in docs/backup.md says how.`;

/** Logs the damage once for each state of the file: whatever meets it may do so every few seconds. */
export function logDamage(path: string, identity: string | null, what: string): void {
  if (named.get(path) === identity) return;
  named.set(path, identity);
  logFailure(damageText(path, what));
}
