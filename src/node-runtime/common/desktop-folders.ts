// The desktop programs' folders on this machine.

import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { desktopFolders } from '../../public/common/desktop-folders.js';
import { sha256Hex } from './digests.js';
import type { Environment } from './settings.js';

export { SHELL_NAME } from '../../public/common/desktop-folders.js';

export const COMPANION_NAME = 'VESK Organization Voice HUD';

/** In the health answer of a node that serves a user's desktop folder: `folderDigest` of that folder. */
export const FOLDER_HEADER = 'x-wovent-desktop-folder';

/** In every node's health answer: the `buildDigest` of the program as it was when the node started. */
export const BUILD_HEADER = 'x-wovent-build';

/** Tells users' folders apart without naming them. */
export const folderDigest = (folder: string): string => sha256Hex(resolve(folder));

export function programFolders(
  name: string,
  environment: Environment,
  platform = process.platform,
) {
  const { applications, shared, dataRoot } = desktopFolders(platform, {
    variable: (variable, otherwise = homedir()) => environment[variable] || otherwise,
    join,
  });
  return {
    userData: join(applications, name),
    dataRoot,
    /** Written by the owner's own voice program, where there is one. */
    ownerHealthFile: join(shared, 'VESK', 'voice_health_v34.json'),
  };
}
