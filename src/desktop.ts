// The desktop shell: Wovent in a window of its own, on a node that outlives it.

import { isOnNode, nodeRoot } from './desktop/addresses.js';
import { installWoventDesktopRemember } from './desktop/desktop-auth-vault.js';
import { VOICE_ASSETS } from './desktop/local-node-launcher.js';
import { waitForHealth } from './desktop/node-requests.js';
import { showErrorBox } from './desktop/notices.js';
import { openOutside } from './desktop/opener.js';
import { createProgram, type ProgramOptions, runAsProcess } from './desktop/program.js';
import { isPageOf } from './desktop/sender.js';
import { installWoventVeskWindow } from './desktop/vesk-hud-inline.js';
import type { DesktopWindow } from './desktop/windows.js';
import { SHELL_NAME } from './node-runtime/common/desktop-folders.js';
import { isMainModule } from './node-runtime/common/main-module.js';
import { messageOf } from './public/common/text.js';

const ASSETS = [
  ...VOICE_ASSETS,
  'ai-bridge/universal-ai-bridge-ui.js',
  'ai-bridge/universal-ai-bridge.css',
];

/** Completes with the exit code when the shell has quit. */
export function runShell(options: ProgramOptions = {}): Promise<number> {
  const program = createProgram(SHELL_NAME, 'app.wovent.desktop', options);
  const { port, nodePort, passagePort, environment, signal } = program;
  const { userData, channels, windows, store, wakeAudio } = program;
  let main: DesktopWindow | null = null;
  const getMainWindow = () => main;

  channels.handle('wovent-edit:paste', async (sender) => {
    if (!isPageOf(sender, main) || !isOnNode(sender.address, port)) {
      throw new Error('Clipboard paste is only permitted inside the active Wovent window');
    }
    await sender.window.paste();
    return true as const;
  });
  const onHudClosed = (): Promise<unknown> => recognizer.stop();
  const hud = installWoventVeskWindow({
    windows,
    channels,
    getMainWindow,
    wakeAudio,
    port,
    nodePort: passagePort,
    onHudClosed,
  });
  program.onQuit(hud.close);
  const recognizer = program.installVoice(hud.getWindow, getMainWindow);
  installWoventDesktopRemember({ channels, store, userData, getMainWindow, port });

  async function start(): Promise<DesktopWindow> {
    await program.ensureNode(ASSETS, ['universalAIBridge']);
    await waitForHealth(nodePort, { signal });
    main = await windows.open({
      title: 'Wovent — Work together. Anywhere.',
      width: 1380,
      height: 900,
      sizeOf: 'window',
      staysOn: { prefix: nodeRoot(port) },
      onRefused: (address, wish) => openOutside(address, wish, environment),
    });
    await main.load(nodeRoot(port));
    return main;
  }

  return program.run(getMainWindow, async () => {
    try {
      await (await start()).closed;
      return 0;
    } catch (error) {
      if (signal.aborted) return 0;
      console.error(`Wovent startup error: ${messageOf(error)}`);
      await main?.close();
      const advice = `Verify the approved Wovent relay is free on port ${nodePort}.`;
      const text = [messageOf(error), advice];
      await showErrorBox(windows, 'Wovent startup error', text).catch((failure: unknown) => {
        // The error box needs a browser too. Where none can be started, the console gives the
        // reason.
        if (failure !== error) console.error(messageOf(failure));
      });
      return 1;
    } finally {
      main = null;
    }
  });
}

if (isMainModule(import.meta.url)) await runAsProcess(runShell);
