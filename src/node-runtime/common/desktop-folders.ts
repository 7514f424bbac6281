// The desktop programs' folders on this machine.

import { homedir } from 'node:os';
import { join } from 'node:path';
import { desktopFolders } from '../../public/common/desktop-folders.js';
import type { Environment } from './settings.js';

export { SHELL_NAME } from '../../public/common/desktop-folders.js';

export const COMPANION_NAME = 'VESK Organization Voice HUD';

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
