// The folders in which the desktop programs keep their user's data. They depend on environment
// variables: the node reads the variables itself, and a page writes them into a command, where the
// member's terminal fills in their values.

export const SHELL_NAME = 'Wovent';

interface Spelling {
  /** A variable's value, or `otherwise` when it isn't set. */
  variable(name: string, otherwise?: string): string;
  join(...parts: readonly string[]): string;
}

function applicationsFolder(system: string, { variable, join }: Spelling): string {
  if (system === 'win32') {
    return variable('APPDATA', join(variable('USERPROFILE'), 'AppData', 'Roaming'));
  }
  if (system === 'darwin') return join(variable('HOME'), 'Library', 'Application Support');
  return variable('XDG_CONFIG_HOME', join(variable('HOME'), '.config'));
}

/** @param system as Node names it: "win32", "darwin" or another */
export function desktopFolders(system: string, spelling: Spelling) {
  const { variable, join } = spelling;
  const applications = applicationsFolder(system, spelling);
  // Both desktop programs use the main program's folder. With a folder each, they would start the
  // node with different accounts.
  const shared = join(variable('LOCALAPPDATA', join(applications, SHELL_NAME)), 'KRT');
  return { applications, shared, dataRoot: join(shared, 'Tarnwell') };
}
