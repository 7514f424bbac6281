// What the shell and the companion have in common: folders, one instance, a browser, the voice's
// facilities, and an end in good order.

import { join } from 'node:path';
import { programFolders, SHELL_NAME } from '../node-runtime/common/desktop-folders.js';
import { engineFolder } from '../node-runtime/common/engines.js';
import { INSTALLATION_ROOT } from '../node-runtime/common/installation.js';
import { createLifecycle } from '../node-runtime/common/lifecycle.js';
import type { Environment } from '../node-runtime/common/settings.js';
import { messageOf } from '../public/common/text.js';
import { clearAbandonedLaunch } from './abandoned-launch.js';
import { DESKTOP_PORT } from './addresses.js';
import { findBrowser } from './browser/finder.js';
import { type Browser, launchBrowser } from './browser.js';
import { createChannels } from './channels.js';
import { takeInstanceLock } from './instance-lock.js';
import { ensureWoventLocalNode } from './local-node-launcher.js';
import { folderOn, ownPorts, requireOwnNode } from './own-port.js';
import { openPassage } from './passage.js';
import { type Credential, createProtectedStore, systemCredential } from './protected-store.js';
import { installVESKDesktopASR } from './vesk-desktop-asr.js';
import { installVESKLiveWave } from './vesk-live-wave.js';
import { LISTENING_ENGINE } from './vesk-recognizer/installation.js';
import { createWaveTelemetry } from './vesk-wave-telemetry.js';
import { createWakeAudio } from './wake-audio.js';
import type { DesktopWindow, WindowFactory } from './windows.js';

const NO_BROWSER =
  'Wovent needs Microsoft Edge, Google Chrome or Chromium for its windows and found none. Install one, or set WOVENT_BROWSER to its path.';

export interface ProgramOptions {
  /** The port in the address of the pages. */
  readonly port?: number;
  /** Where the node listens, when it is another one. */
  readonly nodePort?: number;
  /** The port that leads to the user's own node and nowhere else. */
  readonly passagePort?: number;
  /** The environment variables, which also decide where the program's folders are. */
  readonly environment?: Environment;
  /** Makes the program quit. */
  readonly signal?: AbortSignal;
  readonly credential?: (applicationId: string) => Promise<Credential>;
}

type GetWindow = () => DesktopWindow | null;

export function createProgram(name: string, applicationId: string, options: ProgramOptions) {
  const { port = DESKTOP_PORT, environment = process.env, credential = systemCredential } = options;
  const { nodePort = port, passagePort = nodePort } = options;
  const { userData, dataRoot, ownerHealthFile } = programFolders(name, environment);
  const signal = options.signal ?? new AbortController().signal;
  const channels = createChannels();
  const lifecycle = createLifecycle();
  let browser: Promise<Browser> | undefined;
  let isQuitting = false;
  let onPageGone: (window: DesktopWindow) => void = () => {};
  let seeToNode = async (): Promise<unknown> => undefined;

  function startBrowser(): Promise<Browser> {
    const program = findBrowser(environment);
    if (!program) throw new Error(NO_BROWSER);
    const profile = join(userData, 'browser');
    const detour = { port, passagePort, isRequired: nodePort !== port };
    return launchBrowser({ program, profile, environment, detour }, channels);
  }

  async function runningBrowser(): Promise<Browser> {
    const running = await browser;
    if (!running || isQuitting) throw new Error(`${name} is quitting`);
    return running;
  }

  const windows: WindowFactory = {
    open: async (window) => (await runningBrowser()).open({ ...window, onPageGone }),
    allowOnlyCapture: async (origin) => (await runningBrowser()).allowOnlyCapture(origin),
  };

  /**
   * Installs the speech recognizer and the live wave. While the voice window is open, the
   * recognizer listens for that window and not for the main one.
   */
  function installVoice(getHudWindow: GetWindow, getMainWindow: GetWindow = () => null) {
    const telemetry = createWaveTelemetry(ownerHealthFile);
    const recognizer = installVESKDesktopASR({
      channels,
      getWindow: () => (isQuitting ? null : (getHudWindow() ?? getMainWindow())),
      asrRoot: engineFolder(LISTENING_ENGINE, environment),
      telemetry,
      temporary: environment.TMPDIR,
      port,
      environment,
    });
    const wave = installVESKLiveWave({ channels, getMainWindow, getHudWindow, telemetry, port });
    onPageGone = recognizer.stopFor;
    lifecycle.onClose(recognizer.stop);
    lifecycle.onClose(wave.stop);
    return recognizer;
  }

  /**
   * Runs `life` and quits when it is over. When another instance of the program is running already,
   * that one brings `getWindow`'s window forward instead. Whoever starts the program again may do so because
   * its node has ended, so that one also starts the node if none answers. Completes with the exit code.
   */
  async function run(getWindow: GetWindow, life: () => Promise<number>): Promise<number> {
    const unlock = await takeInstanceLock(userData, () => {
      const window = getWindow();
      if (window && !isQuitting) {
        window.raise().catch(() => undefined);
        seeToNode().catch((error: unknown) => console.error(messageOf(error)));
      }
      return !isQuitting;
    });
    if (!unlock) return 0;
    try {
      if (signal.aborted) return 0;
      const interrupted = new Promise<number>((resolve) =>
        signal.addEventListener('abort', () => resolve(0)),
      );
      // The browser starts while the node does. A failure is reported when a window is first
      // needed.
      browser = startBrowser();
      browser.catch(() => undefined);
      return await Promise.race([life(), interrupted]);
    } finally {
      isQuitting = true;
      const running = await browser?.catch(() => null);
      await lifecycle
        .close()
        .finally(() => running?.close())
        .finally(unlock);
    }
  }

  async function ensureNode(
    requiredAssets: readonly string[],
    requiredFeatures: readonly string[] = [],
  ) {
    seeToNode = () => ensureNode(requiredAssets, requiredFeatures);
    await clearAbandonedLaunch(dataRoot);
    // A node outlives its windows. Of one from before an update, the launcher only says that people should exit
    // its program, which they have done.
    if ((await folderOn(nodePort)) !== null) await requireOwnNode(dataRoot, nodePort);
    const node = await ensureWoventLocalNode({
      appRoot: INSTALLATION_ROOT,
      dataRoot,
      port: nodePort,
      environment,
      requireStandalone: true,
      requiredAssets,
      requiredFeatures,
    });
    await requireOwnNode(dataRoot, nodePort);
    return node;
  }

  return {
    port,
    nodePort,
    passagePort,
    environment,
    signal,
    userData,
    channels,
    windows,
    store: createProtectedStore(() => credential(applicationId)),
    wakeAudio: createWakeAudio({ userData, environment }),
    installVoice,
    onQuit: lifecycle.onClose,
    ensureNode,
    run,
  };
}

/**
 * Runs a program as this process. A signal only asks the program to quit, so that it can still
 * release its lock on the node's launch. `options.port` is the one that users' pages usually have.
 */
export async function runAsProcess(
  run: (options: ProgramOptions) => Promise<number>,
  options: ProgramOptions = {},
): Promise<void> {
  const ending = new AbortController();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => ending.abort());
  const { dataRoot } = programFolders(SHELL_NAME, options.environment ?? process.env);
  const ports = await ownPorts(dataRoot, options.port);
  const passage = await openPassage(dataRoot, ports.nodePort);
  const { port: passagePort } = passage;
  process.exitCode = await run({ ...options, ...ports, passagePort, signal: ending.signal })
    .catch((error: unknown) => {
      console.error(messageOf(error));
      return 1;
    })
    .finally(passage.close);
}
