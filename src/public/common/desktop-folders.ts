// Where the desktop programs keep what belongs to their user. The node looks up the variables of its
// environment; the page puts them into a command, and a terminal looks them up.

export const SHELL_NAME = 'Wovent';

interface Spelling {
  /** A variable's value, or what takes its place where it isn't set. */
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
  // The shell's folder for both programs, or each would start the node on other accounts.
  const shared = join(variable('LOCALAPPDATA', join(applications, SHELL_NAME)), 'KRT');
  return { applications, shared, dataRoot: join(shared, 'Tarnwell') };
}
