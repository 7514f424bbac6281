// Starts the browser without a window, and asks the running one to open app windows.

import { spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Environment } from '../../node-runtime/common/settings.js';
import { messageOf } from '../../public/common/text.js';
import { type Detour, detourSwitches } from './detour.js';
import { connectPipe } from './pipe.js';
import { prepareProfile } from './profile.js';
import { QUIET_SWITCHES, UNUSED_FEATURES } from './switches.js';

const START_TRIES = 8;
const RETRY_MS = 400;
const CLOSE_MS = 10_000;

export interface BrowserOptions {
  readonly program: string;
  readonly profile: string;
  readonly environment: Environment;
  readonly detour: Detour;
}

const switchesFor = ({ profile, detour }: BrowserOptions): string[] => [
  `--user-data-dir=${profile}`,
  ...QUIET_SWITCHES,
  `--disable-features=${UNUSED_FEATURES.join(',')}`,
  // Narration and the greeting start without a click.
  '--autoplay-policy=no-user-gesture-required',
  '--disable-back-forward-cache',
  '--disable-extensions',
  '--hide-crash-restore-bubble',
  // On Windows Edge may start itself anew, and the new process would not have our pipes.
  '--edge-skip-compat-layer-relaunch',
  // A crash report holds the page's memory, and with it the token.
  '--disable-breakpad',
  // The profile has no passwords or cookies, so the browser need not ask for the user's keychain.
  '--password-store=basic',
  '--use-mock-keychain',
  // The browser refuses to start its sandbox for root.
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ...detourSwitches(detour),
];

async function startOnce(options: BrowserOptions) {
  const { program, profile, environment } = options;
  await prepareProfile(profile);
  const args = [...switchesFor(options), '--remote-debugging-pipe', '--no-startup-window'];
  const child = spawn(program, args, {
    env: environment,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Out of reach of the terminal's Ctrl-C, so that its program can close it in good order.
    detached: process.platform !== 'win32',
  });
  let lastWords = '';
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    lastWords = (lastWords + text).slice(-600);
  });
  const exited = new Promise((resolve) => child.on('exit', resolve).on('error', resolve));
  const pipe = connectPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  // A helper process may outlive the browser and keep its ends of the pipes open.
  void exited.then(() => child.stdio.map((stream) => stream?.destroy()));

  async function close(): Promise<void> {
    pipe.browser.tell('Browser.close');
    const timer = setTimeout(() => child.kill('SIGKILL'), CLOSE_MS);
    await exited;
    clearTimeout(timer);
  }

  try {
    await pipe.browser.send('Browser.getVersion');
    return { ...pipe, close };
  } catch (error) {
    await close();
    const words = lastWords.trim().split('\n').slice(-2).join('\n') || messageOf(error);
    // After a kill the earlier browser needs a moment to end. Until then it holds the profile, and
    // a new one hands over to it and leaves.
    const mayPass = child.signalCode === null && child.exitCode !== 1;
    return { failure: `The browser ${program} did not answer.\n${words}`, mayPass };
  }
}

/** The browser ends when it is closed or when this process is gone, and not with its last window. */
export async function startBrowserProcess(options: BrowserOptions) {
  for (let attempt = 1; ; attempt += 1) {
    const started = await startOnce(options);
    if (started.failure === undefined) return started;
    if (!started.mayPass || attempt === START_TRIES) throw new Error(started.failure);
    await sleep(RETRY_MS);
  }
}

/**
 * The protocol can only open windows with tabs and an address bar. A second start on the same
 * profile hands its `--app` option to the running browser and ends. Returns a function that cancels
 * that start.
 */
export function askForAppWindow(options: BrowserOptions, address: string): () => void {
  const { program, environment } = options;
  const args = [...switchesFor(options), `--app=${address}`];
  const child = spawn(program, args, { env: environment, stdio: 'ignore' });
  child.on('error', () => undefined).unref();
  return () => void child.kill();
}
