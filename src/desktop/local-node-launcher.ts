// Finds or starts the one node that the desktop programs share. Another program on the port is
// reported and left alone. A node that was started here keeps running when the program that started
// it ends.

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { sha256Hex } from '../node-runtime/common/digests.js';
import {
  createFile,
  createFolder,
  makeFolder,
  removeFolder,
} from '../node-runtime/common/files.js';
import { NODE_PROTOCOL } from '../node-runtime/common/listeners.js';
import type { Environment } from '../node-runtime/common/settings.js';
import { fieldsOf } from '../public/common/fields.js';
import { is } from '../public/common/shapes.js';
import { DESKTOP_PORT, nodeBase } from './addresses.js';

const PROBE_MS = 1400;
const ASSET_MS = 1700;
const POLL_MS = 170;
const STALE_LOCK_MS = 60_000;
const LARGEST_ASSET = 100_000;
export const LAUNCH_JOURNAL = 'launch.json';
const FEATURE_NAME = /^[a-z][a-zA-Z\d]{1,60}$/;
const ASSET_SEGMENT = /^[a-z\d][\w.-]{0,90}$/i;

/** What the voice windows cannot do without, below `public/`. */
export const VOICE_ASSETS = [
  'voice/vesk-wake-guard.js',
  'voice/vesk-standalone.js',
  'voice/vesk-original-wave-liquid-glass.css',
];

export interface LaunchOptions {
  readonly appRoot: string;
  readonly dataRoot: string;
  readonly port?: number;
  readonly runtime?: string;
  readonly environment?: Environment;
  readonly startProcess?: (command: string, args: string[], options: SpawnOptions) => ChildProcess;
  readonly timeLimitMs?: number;
  readonly requireStandalone?: boolean;
  readonly requiredAssets?: readonly string[];
  readonly requiredFeatures?: readonly string[];
}

/** The folder whose creation lets one program alone start the node. */
export const launchLockIn = (dataRoot: string): string =>
  join(dataRoot, 'wovent-local-node-launch.lock');

/** Always asks the node itself, since Node's `fetch` has no cache. */
const get = (address: string, timeoutMs: number): Promise<Response> =>
  fetch(address, { redirect: 'manual', signal: AbortSignal.timeout(timeoutMs) });

/** The health reply, or null when nothing usable answered. */
async function probe(base: string): Promise<unknown> {
  try {
    const response = await get(`${base}/api/health`, PROBE_MS);
    const reply: unknown = await response.json();
    return response.ok ? reply : null;
  } catch {
    return null;
  }
}

async function servesOwnCopy(base: string, appRoot: string, name: string): Promise<boolean> {
  if (!name.split('/').every((segment) => ASSET_SEGMENT.test(segment))) {
    throw new Error('Invalid required Wovent asset');
  }
  const own = await readFile(join(appRoot, 'public', name));
  if (own.length > LARGEST_ASSET) throw new Error('Wovent compatibility asset exceeds limit');
  const response = await get(`${base}/${name}`, ASSET_MS);
  const served = Buffer.from(await response.arrayBuffer());
  return response.ok && served.length === own.length && sha256Hex(served) === sha256Hex(own);
}

/** False while nothing answers; fails when what answers is not the node that the caller needs. */
async function isReady(base: string, options: LaunchOptions): Promise<boolean> {
  const { appRoot, requireStandalone, requiredFeatures = [], requiredAssets = [] } = options;
  const reply = await probe(base);
  if (reply === null) return false;
  const { protocol, features } = fieldsOf(reply);
  if (protocol !== NODE_PROTOCOL)
    throw new Error('Wovent relay port is occupied by another service');
  const flags = fieldsOf(features);
  if (requireStandalone && !flags.veskHudStandalone) {
    throw new Error(
      'The running Wovent relay is older than the organization voice HUD; close the old release and start the updated Wovent node',
    );
  }
  const lacking = requiredFeatures.find((name) => !FEATURE_NAME.test(name) || flags[name] !== true);
  if (lacking !== undefined) {
    throw new Error(
      `The running Wovent relay lacks a required release capability (${lacking}). Close the older Wovent relay before launching this newer build; organization data will be preserved.`,
    );
  }
  for (const name of requiredAssets) {
    if (await servesOwnCopy(base, appRoot, name)) continue;
    throw new Error(
      'Running Wovent node serves outdated VESK files. Exit the older Wovent application and restart this matched VESK release; your organization data will be preserved.',
    );
  }
  return true;
}

function startDetachedNode(port: number, options: LaunchOptions) {
  const { appRoot, dataRoot, runtime = process.execPath, startProcess = spawn } = options;
  const child = startProcess(runtime, [join(appRoot, 'server.js')], {
    cwd: appRoot,
    env: {
      ...(options.environment ?? process.env),
      HOST: '127.0.0.1',
      PORT: String(port),
      COLLAB_DATA_DIR: dataRoot,
      WOVENT_GATEWAY_MODE: '0',
    },
    detached: true,
    windowsHide: true,
    stdio: 'ignore',
  });
  const node = { pid: child.pid, hasEnded: false };
  for (const ending of ['exit', 'error']) {
    child.on(ending, () => {
      node.hasEnded = true;
    });
  }
  child.unref();
  return node;
}

export async function ensureWoventLocalNode(options: LaunchOptions) {
  const { dataRoot, port = DESKTOP_PORT, timeLimitMs = 12_000 } = options;
  if (!is.integer({ min: 1024, max: 65_535 })(port)) throw new Error('Invalid local Wovent port');
  const base = nodeBase(port);
  const lock = launchLockIn(dataRoot);

  async function becomesReady(hasEnded = () => false): Promise<boolean> {
    for (let polls = Math.ceil(timeLimitMs / POLL_MS); polls > 0; polls -= 1) {
      if (await isReady(base, options)) return true;
      if (hasEnded()) throw new Error('Local Wovent node failed to launch');
      await sleep(POLL_MS);
    }
    return false;
  }

  async function launch() {
    const journal = { pid: process.pid, startedAt: Date.now() };
    await createFile(join(lock, LAUNCH_JOURNAL), JSON.stringify(journal));
    // Another launcher may have finished between the first check and the lock.
    if (await isReady(base, options)) return { base, started: false };
    const node = startDetachedNode(port, options);
    if (await becomesReady(() => node.hasEnded)) return { base, started: true, pid: node.pid };
    throw new Error('Wovent local node startup could not be verified');
  }

  if (await isReady(base, options)) return { base, started: false };
  await makeFolder(dataRoot);
  if (await createFolder(lock)) return launch().finally(() => removeFolder(lock));

  if (await becomesReady()) return { base, started: false };
  const held = await stat(lock).catch(() => null);
  throw new Error(
    held && Date.now() - held.mtimeMs > STALE_LOCK_MS
      ? 'Wovent local node lock is stale; an administrator should inspect the launch journal'
      : 'A Wovent node is starting in another window; retry after it becomes available',
  );
}
