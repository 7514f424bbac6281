// Where the desktop programs keep what belongs to their user.

import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Environment } from './settings.js';

export const SHELL_NAME = 'Wovent';
export const COMPANION_NAME = 'VESK Organization Voice HUD';

function applicationsFolder(environment: Environment, platform: NodeJS.Platform): string {
  const home = environment.HOME || homedir();
  if (platform === 'win32') return environment.APPDATA || join(homedir(), 'AppData', 'Roaming');
  if (platform === 'darwin') return join(home, 'Library', 'Application Support');
  return environment.XDG_CONFIG_HOME || join(home, '.config');
}

export function programFolders(
  name: string,
  environment: Environment,
  platform = process.platform,
) {
  const applications = applicationsFolder(environment, platform);
  // Both programs use the shell's folder. With folders of their own, each would start a node with
  // other accounts.
  const shared = join(environment.LOCALAPPDATA || join(applications, SHELL_NAME), 'KRT');
  return {
    userData: join(applications, name),
    dataRoot: join(shared, 'Tarnwell'),
    /** Written by the owner's own voice program, where there is one. */
    ownerHealthFile: join(shared, 'VESK', 'voice_health_v34.json'),
  };
}
