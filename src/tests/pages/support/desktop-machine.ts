// A user's machine for the desktop programs: a screen, a home folder and a free port. The programs run
// as they do anywhere, but their browser also listens on a port, through which a test works the pages.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Readable } from 'node:stream';
import { chromium, type Page } from 'playwright-core';
import { findBrowser } from '../../../desktop/browser/finder.js';
import {
  COMPANION_NAME,
  programFolders,
  SHELL_NAME,
} from '../../../node-runtime/common/desktop-folders.js';
import {
  makeFolder,
  readTextFile,
  removeFile,
  removeFolder,
} from '../../../node-runtime/common/files.js';
import type { Environment } from '../../../node-runtime/common/settings.js';
import type { DesktopBridge } from '../../../public/common/desktop-bridge.js';
import { endProcesses, nodesOn } from '../../support/desktop.js';
import { freePort } from '../../support/free-port.js';
import { programFile } from '../../support/program.js';
import { PATIENCE_MS, until } from '../../support/until.js';

export const NEEDS_XVFB = { skip: process.platform !== 'linux' && 'Xvfb is for Linux' };

/** The global scope of a window's page, for functions that run there. */
export type Bridged = typeof globalThis & DesktopBridge;

const NAMES = { shell: SHELL_NAME, companion: COMPANION_NAME };

async function startScreen() {
  const args = ['-displayfd', '3', '-screen', '0', '1440x960x24', '-nolisten', 'tcp', '-noreset'];
  const screen = spawn('Xvfb', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
  await once(screen, 'spawn');
  const [number] = (await once(screen.stdio[3] as Readable, 'data')) as [Buffer];
  return { screen, display: `:${String(number).trim()}` };
}

async function end(child: ChildProcess): Promise<void> {
  if (child.kill()) await once(child, 'exit');
}

export async function openMachine(
  options: { readonly port?: number; readonly switches?: string } = {},
) {
  const home = await mkdtemp(join(tmpdir(), 'wovent-home-'));
  const { screen, display } = await startScreen();
  const port = options.port ?? (await freePort());
  const script = (name: string, line: string) =>
    writeFile(join(home, name), `#!/bin/sh\n${line}\n`, { mode: 0o700 });
  await script('xdg-open', `echo "$# $1" >> '${home}/opened'`);
  await script(
    'browser',
    `exec '${findBrowser()}' --remote-debugging-port=0 --disable-gpu --use-fake-device-for-media-stream ${options.switches ?? ''} "$@"`,
  );
  await makeFolder(join(home, 'tmp'));
  const environment = {
    HOME: home,
    TMPDIR: join(home, 'tmp'),
    DISPLAY: display,
    PATH: `${home}${delimiter}${process.env.PATH}`,
    // Keeps the credential store of whoever runs the tests out of them.
    DBUS_SESSION_BUS_ADDRESS: 'disabled:',
    WOVENT_BROWSER: 'browser',
    WOVENT_ENGINES_DIR: join(home, 'engines'),
  };
  const { dataRoot } = programFolders(SHELL_NAME, environment);
  const userData = (name: keyof typeof NAMES) => programFolders(NAMES[name], environment).userData;
  const portFile = (name: keyof typeof NAMES) =>
    join(userData(name), 'browser', 'DevToolsActivePort');
  const children: ChildProcess[] = [];

  function run(
    name: keyof typeof NAMES,
    {
      hasStore = true,
      settings = {},
    }: { readonly hasStore?: boolean; readonly settings?: Environment } = {},
  ) {
    const args = [name, String(port), ...(hasStore ? [join(home, `${name}.key`)] : [])];
    const child = spawn(
      process.execPath,
      [programFile('tests/pages/support/desktop-program'), ...args],
      {
        env: { ...environment, ...settings },
        stdio: ['ignore', 'inherit', 'pipe'],
      },
    );
    children.push(child);
    let errors = '';
    child.stderr.on('data', (text) => {
      errors += text;
    });
    const exitCode = once(child, 'close').then(([code]) => code as number | null);
    return { child, exitCode, errors: () => errors };
  }

  /** Starts a program and completes with its first window. */
  async function start(name: keyof typeof NAMES, how: Parameters<typeof run>[1] = {}) {
    await removeFile(portFile(name));
    const program = run(name, how);
    const browser = await until(async () => {
      if (program.child.exitCode !== null) throw new Error(`It has ended: ${program.errors()}`);
      const [debugPort] = (await readTextFile(portFile(name)))?.split('\n') ?? [];
      return debugPort
        ? chromium.connectOverCDP(`http://127.0.0.1:${debugPort}`, { noDefaults: true })
        : null;
    });
    const [context] = browser.contexts();
    if (!context) throw new Error('The browser has no profile');
    context.setDefaultTimeout(PATIENCE_MS);
    const windowAt = (address: RegExp): Promise<Page> =>
      until(() => context.pages().find((page) => address.test(page.url())));
    const page = await windowAt(/^http:|;base64,/);
    await page.waitForLoadState();
    return { ...program, browser, page, windowAt, windows: () => context.pages() };
  }

  return {
    home,
    port,
    base: `http://127.0.0.1:${port}`,
    environment,
    dataRoot,
    userData,
    run,
    start,
    /** For each call of the system's opener, its number of arguments and the first. */
    opened: async () => (await readTextFile(join(home, 'opened')))?.trim().split('\n') ?? [],
    async close(): Promise<void> {
      await Promise.all(children.map(end));
      await endProcesses(await nodesOn(dataRoot));
      await end(screen);
      await until(() =>
        removeFolder(home).then(
          () => true,
          () => false,
        ),
      );
    },
  };
}

export type Machine = Awaited<ReturnType<typeof openMachine>>;
