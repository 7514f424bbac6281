// Stand-ins for what a desktop program finds on a machine: windows, credential store, speech engine.

import { once } from 'node:events';
import { mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Credential } from '../../desktop/protected-store.js';
import type { Sender } from '../../desktop/sender.js';
import {
  manifestFile,
  modelFolder,
  packagesFolder,
} from '../../desktop/vesk-recognizer/installation.js';
import type { DesktopWindow } from '../../desktop/windows.js';
import { isProcessAlive } from '../../node-runtime/common/child-process.js';
import {
  createFile,
  namesIn,
  OWNER_FOLDER,
  readBytesFile,
  readTextFile,
  removeFolder,
  replaceFile,
} from '../../node-runtime/common/files.js';
import { until } from './until.js';

export const TOKEN = 'a'.repeat(43);
export const ROOT_PAGE = 'http://127.0.0.1:4177/';
export const HUD_PAGE = `${ROOT_PAGE}vesk-standalone.html`;

/**
 * A temporary folder that is removed after the test. `first` is called before that, to end whatever
 * still uses the folder.
 */
export async function scratchFolder(t: TestContext, first?: () => unknown): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'wovent-desktop-'));
  t.after(async () => {
    await first?.();
    await removeFolder(folder);
  });
  return folder;
}

export async function serve(
  t: Pick<TestContext, 'after'>,
  listener: RequestListener,
  port = 0,
): Promise<number> {
  const server = createServer(listener).listen(port, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close().closeAllConnections());
  return (server.address() as AddressInfo).port;
}

/** The processes that have claimed a data folder. */
export const nodesOn = async (dataRoot: string): Promise<number[]> =>
  (await namesIn(join(dataRoot, OWNER_FOLDER)))
    .flatMap((name) => /^at-work-(\d+)-/.exec(name)?.[1] ?? [])
    .map(Number);

/** Also false for a process that has ended and that nobody has waited for yet. */
async function isRunning(pid: number): Promise<boolean> {
  const state = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '');
  return isProcessAlive(pid) && !state.includes(') Z ');
}

export async function endProcesses(pids: readonly number[]): Promise<void> {
  for (const pid of pids) {
    if (await isRunning(pid)) process.kill(pid, 'SIGKILL');
    await until(async () => !(await isRunning(pid)));
  }
}

export function fakeWindow() {
  const closing = new AbortController();
  const loads: string[] = [];
  const pushes: unknown[] = [];
  const closed = once(closing.signal, 'abort').then(() => undefined);
  const window: DesktopWindow = {
    load: async (address) => void loads.push(address),
    raise: async () => {},
    paste: async () => {},
    push: (_channel, value) => void pushes.push(value),
    close() {
      closing.abort();
      return closed;
    },
    closed,
  };
  const at = (address: string, isTopFrame = true): Sender => ({ window, isTopFrame, address });
  return { window, loads, pushes, at };
}

/** A credential store that outlives its program. */
export const credentialIn = (file: string): Credential => ({
  getSecret: () => readBytesFile(file),
  async setSecret(secret) {
    await replaceFile(file, secret);
  },
});

/**
 * A speech engine that hears whatever the file `speech` contains, and fails to load a model that
 * says it is damaged.
 */
const ENGINE = `
const fs = require('node:fs');
const speech = __dirname + '/../../speech';
const calls = {
  vosk_model_new: (model) => fs.readFileSync(model + '/am/final.mdl', 'utf8') !== 'damaged' || null,
  vosk_recognizer_new: () => ({}),
  vosk_recognizer_accept_waveform: () => Number(fs.existsSync(speech)),
  vosk_recognizer_result() {
    const text = fs.readFileSync(speech, 'utf8');
    fs.rmSync(speech);
    return JSON.stringify({ text, result: [{ conf: 1 }, { conf: 0.5 }] });
  },
};
exports.load = () => ({ func: (declaration) => calls[/vosk_\\w+/.exec(declaration)[0]] ?? (() => {}) });`;

/**
 * Delivers a steady level after a slow start, and notes every process that opens it. With the file
 * `dead-server` it does as the real one when its sound server has died.
 */
const MICROPHONE = `
const isServerDead = () => require('node:fs').existsSync(__dirname + '/../../../dead-server');
const wait = (ms) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
exports.PvRecorder = class {
  constructor(length) { this.length = length; }
  start() { require('node:fs').appendFileSync(__dirname + '/../../../listeners', process.pid + '\\n'); }
  readSync() {
    if (isServerDead()) throw new Error('No frame any more');
    wait(80);
    if (!this.isAwake) {
      this.isAwake = true;
      throw new Error('No frame yet');
    }
    return new Int16Array(this.length).fill(-8192);
  }
  release() {
    if (isServerDead()) wait(Infinity);
  }
};`;

export async function installScriptedPackages(root: string): Promise<void> {
  const packages = join(packagesFolder(root), 'node_modules');
  await createFile(join(packages, 'koffi', 'index.js'), ENGINE);
  await createFile(join(packages, '@picovoice', 'pvrecorder-node', 'index.js'), MICROPHONE);
}

/** The real recognizer's folder, with a scripted engine and microphone in it. */
export async function installScriptedRecognizer(root: string) {
  await installScriptedPackages(root);
  await createFile(join(modelFolder(root), 'am', 'final.mdl'), '');
  await writeFile(manifestFile(root), '{}');
  return {
    say: (text: string) => replaceFile(join(packagesFolder(root), 'speech'), text),
    endSoundServer: () => createFile(join(packagesFolder(root), 'dead-server'), ''),
    /** The processes that have the microphone open now. */
    async listeners(): Promise<number[]> {
      const noted = (await readTextFile(join(packagesFolder(root), 'listeners'))) ?? '';
      const pids = noted.split('\n').filter(Boolean).map(Number);
      const running = await Promise.all(pids.map(isRunning));
      return pids.filter((_pid, index) => running[index]);
    },
  };
}
