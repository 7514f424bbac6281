// Programs that some tests need and npm does not bring.

import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';

/**
 * Installs Debian packages when it runs as root. Everywhere else it fails with the advice for the
 * user.
 */
export function installSystemPackages(packages: readonly string[], advice: string): void {
  if (process.getuid?.() !== 0 || !existsSync('/etc/debian_version')) throw new Error(advice);
  console.log(`Installing ${packages.join(', ')} …`);
  for (const args of [['update'], ['install', '-y', '--no-install-recommends', ...packages]]) {
    const { status } = spawnSync('apt-get', args, {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    });
    if (status !== 0) throw new Error(`apt-get ${args[0]} failed`);
  }
}

/** The tests that need it do not run on Windows. */
export function providePython(): void {
  if (process.platform === 'win32' || spawnSync('python3', ['--version']).status === 0) return;
  installSystemPackages(
    ['python3'],
    "The tests of an owner's voice need python3: install it and run them again",
  );
}
