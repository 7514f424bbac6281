// The dialog's microphone: each press takes exactly one utterance.

import { findVeskDesktop } from '../../common/desktop-bridge.js';
import { messageOf } from '../../common/text.js';
import { type BrowserRecognizer, startBrowserRecognizer } from '../browser-recognizer.js';

export function createDialogMicrophone(options: {
  readonly organizationId: () => string | undefined;
  readonly say: (status: string) => void;
  readonly onUtterance: (text: string) => void;
  readonly onListening: (isListening: boolean) => void;
}) {
  const { organizationId, say, onUtterance, onListening } = options;
  const desktop = findVeskDesktop();
  let onDesktop: 'off' | 'starting' | 'listening' = 'off';
  let browserRecognizer: BrowserRecognizer | null = null;
  let startedFor: string | undefined;
  let stops = 0;

  const stopOnDesktop = (): void => void desktop?.stopASR?.().catch(() => {});

  function stop(): void {
    stops += 1;
    if (onDesktop === 'listening') {
      onDesktop = 'off';
      stopOnDesktop();
    }
    browserRecognizer?.abort();
    browserRecognizer = null;
    onListening(false);
  }

  function hear(text: string): void {
    stop();
    if (organizationId() === startedFor) onUtterance(text);
    else say('Organization changed; voice request discarded.');
  }

  /** Returns whether the browser is to listen in its place. */
  async function startOnDesktop(): Promise<boolean> {
    if (!desktop?.startASR) return true;
    const noted = stops;
    onDesktop = 'starting';
    const start = await desktop.startASR().catch((error: unknown) => {
      say(`Offline microphone unavailable: ${messageOf(error)}`);
    });
    onDesktop = 'off';
    const isWanted = stops === noted;
    if (!start?.started) return isWanted;
    if (isWanted) {
      onDesktop = 'listening';
      onListening(true);
      say('Listening with the existing offline VESK recognizer.');
    } else stopOnDesktop();
    return false;
  }

  function startInBrowser(): void {
    browserRecognizer = startBrowserRecognizer({
      continuous: false,
      onSpeech: hear,
      onError(code) {
        stop();
        say(`Microphone recognition unavailable: ${code}. Typed commands remain available.`);
      },
      onEnd() {
        stop();
        say('Microphone stopped');
      },
    });
    onListening(browserRecognizer !== null);
    say(
      browserRecognizer
        ? 'Listening for a VESK instruction. Microphone access may require permission.'
        : 'Speech recognition is not available in this runtime. Type a request instead.',
    );
  }

  async function press(): Promise<void> {
    if (onDesktop === 'starting') return;
    if (onDesktop === 'listening' || browserRecognizer) {
      say(browserRecognizer ? 'Microphone stopped' : 'Offline microphone stopped');
      stop();
      return;
    }
    startedFor = organizationId();
    try {
      if (await startOnDesktop()) startInBrowser();
    } catch (error) {
      say(`Microphone could not start: ${messageOf(error)}`);
    }
  }

  const unsubscribe = desktop?.onASREvent?.(({ event, text }) => {
    if (onDesktop !== 'listening') return;
    if (event === 'speech' && text.trim() !== '') hear(text.trim());
    else if (event === 'error') {
      stop();
      say('Offline VESK speech recognition unavailable; typed requests remain available.');
    }
  });

  return {
    press,
    stop,
    close(): void {
      stop();
      unsubscribe?.();
    },
  };
}
