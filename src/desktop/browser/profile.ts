// A program's browser profile: it holds the device's copy of the workspaces, and never a secret
// that signs anybody in.

import { lstat, readlink, stat } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import {
  makePrivateFolder,
  readJsonFile,
  removeFile,
  removeFolder,
  replaceFile,
  reserveFile,
} from '../../node-runtime/common/files.js';
import { fieldsOf } from '../../public/common/fields.js';
import { startOfMachine } from '../vesk-microphone-lease.js';

/**
 * The browser would write session storage, which holds the token, and the contents of forms to
 * disk. When it can neither open nor remove the place of such a store, it keeps the store in
 * memory. These are the empty files that block those places, listed by store.
 */
const BLOCKERS = {
  // A folder where the database's first file belongs. A file in place of the whole folder works too,
  // but the browser tries for five seconds before it gives up, and the page waits for it.
  'Session Storage': 'Session Storage/CURRENT/blocked',
  // The same store as one file, as newer browsers may keep it.
  SessionStorage: 'SessionStorage/blocked',
  Sessions: 'Sessions',
  Sessions_Encrypted: 'Sessions_Encrypted',
};

const PREFERENCES = {
  profile: { password_manager_enabled: false, exit_type: 'Normal' },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  signin: { allowed: false, allowed_on_next_startup: false },
  translate: { enabled: false },
};

/**
 * After a power cut the browser's lock stays behind. The browser recognizes it as its own by the
 * computer's name; where that has changed since, it would only show a warning and open no window.
 */
async function clearFormerLock(profile: string): Promise<void> {
  const lock = join(profile, 'SingletonLock');
  const holder = await readlink(lock).catch(() => null);
  if (holder === null || holder.startsWith(`${hostname()}-`)) return;
  if ((await lstat(lock)).mtimeMs < startOfMachine()) await removeFile(lock);
}

export async function prepareProfile(profile: string): Promise<void> {
  await makePrivateFolder(profile);
  await clearFormerLock(profile);
  for (const [store, blocker] of Object.entries(BLOCKERS)) {
    const path = join(profile, 'Default', blocker);
    if ((await stat(path).catch(() => null))?.isFile()) continue;
    await removeFolder(join(profile, 'Default', store));
    reserveFile(path);
  }
  const file = join(profile, 'Default', 'Preferences');
  const stored = fieldsOf(await readJsonFile(file).catch(() => null));
  const groups = Object.entries(PREFERENCES).map(([group, values]) => [
    group,
    { ...fieldsOf(stored[group]), ...values },
  ]);
  const preferences = {
    ...stored,
    ...Object.fromEntries(groups),
    credentials_enable_service: false,
  };
  await replaceFile(file, JSON.stringify(preferences));
}
