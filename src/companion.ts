// The companion: VESK's voice window by itself, on the same node as the desktop shell.

import { hudAddress, nodeBase } from './desktop/addresses.js';
import { installCompanionChannels } from './desktop/companion-channels.js';
import { VOICE_ASSETS } from './desktop/local-node-launcher.js';
import { nodeUnavailablePage } from './desktop/notices.js';
import { createProgram, type ProgramOptions, runAsProcess } from './desktop/program.js';
import { type DesktopWindow, VOICE_WINDOW } from './desktop/windows.js';
import { COMPANION_NAME } from './node-runtime/common/desktop-folders.js';
import { isMainModule } from './node-runtime/common/main-module.js';
import { messageOf } from './public/common/text.js';

/** Completes with the exit code when the companion has quit. */
export function runCompanion(options: ProgramOptions = {}): Promise<number> {
  const program = createProgram(COMPANION_NAME, 'app.wovent.vesk-companion', options);
  const { port, signal, userData, channels, windows, store, wakeAudio } = program;
  let window: DesktopWindow | null = null;
  let address: string | null = null;
  const getWindow = () => window;

  program.installVoice(getWindow);
  installCompanionChannels({
    channels,
    store,
    userData,
    getWindow,
    getAddress: () => address,
    wakeAudio,
  });

  async function start(): Promise<DesktopWindow> {
    const node = await program.ensureNode(VOICE_ASSETS).catch((error: unknown) => {
      console.error(messageOf(error));
    });
    address = node ? hudAddress(port) : null;
    await windows.allowOnlyCapture(node ? nodeBase(port) : null);
    window = await windows.open({ ...VOICE_WINDOW, staysOn: address ? { exact: address } : null });
    await window.load(address ?? nodeUnavailablePage());
    return window;
  }

  return program.run(getWindow, async () => {
    try {
      await (await start()).closed;
      return 0;
    } catch (error) {
      if (signal.aborted) return 0;
      console.error(`VESK organization companion startup: ${messageOf(error)}`);
      return 1;
    } finally {
      window = null;
    }
  });
}

if (isMainModule(import.meta.url)) await runAsProcess(runCompanion);
