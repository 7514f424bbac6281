// The dialog's microphone: each press takes exactly one utterance.

import { findVeskDesktop, type VeskDesktop } from '../../common/desktop-bridge.js';
import { messageOf } from '../../common/text.js';
import type { Say } from '../../ui/page.js';
import { type BrowserRecognizer, startBrowserRecognizer } from '../browser-recognizer.js';

export function createDialogMicrophone(options: {
  /** Remembers who speaks; the result tells whether they are still there. */
  readonly rememberSpeaker: () => () => boolean;
  readonly say: Say;
  readonly onUtterance: (text: string) => void;
  readonly onListening: (isListening: boolean) => void;
}) {
  const { rememberSpeaker, say, onUtterance, onListening } = options;
  const desktop = findVeskDesktop();
  let onDesktop: 'off' | 'starting' | 'listening' = 'off';
  let isReady = false;
  let browserRecognizer: BrowserRecognizer | null = null;
  let isSameSpeaker = (): boolean => false;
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
    if (isSameSpeaker()) onUtterance(text);
    else say('Organization changed; voice request discarded.', 'failure');
  }

  const sayReady = (): void =>
    say(
      isReady
        ? 'Listening with the existing offline VESK recognizer.'
        : 'The offline VESK recognizer is getting ready.',
    );

  async function startOnDesktop({ startASR }: Partial<VeskDesktop>): Promise<void> {
    const noted = stops;
    onDesktop = 'starting';
    isReady = false;
    const unavailable = { started: false, reason: 'Approved offline recognizer is unavailable' };
    const start = await Promise.resolve(startASR?.() ?? unavailable).catch((error: unknown) => ({
      started: false,
      reason: messageOf(error),
    }));
    onDesktop = 'off';
    const isWanted = stops === noted;
    if (start.started && !isWanted) stopOnDesktop();
    if (!isWanted) return;
    if ('reason' in start) return say(`Offline microphone unavailable: ${start.reason}`, 'failure');
    onDesktop = 'listening';
    onListening(true);
    sayReady();
  }

  function startInBrowser(): void {
    browserRecognizer = startBrowserRecognizer({
      continuous: false,
      onSpeech: hear,
      onError(code) {
        stop();
        say(
          `Microphone recognition unavailable: ${code}. Typed commands remain available.`,
          'failure',
        );
      },
      onEnd() {
        stop();
        say('Microphone stopped');
      },
    });
    onListening(browserRecognizer !== null);
    if (browserRecognizer) {
      say('Listening for a VESK instruction. Microphone access may require permission.');
    } else {
      say(
        'Speech recognition is not available in this runtime. Type a request instead.',
        'failure',
      );
    }
  }

  async function press(): Promise<void> {
    if (onDesktop === 'starting') return;
    if (onDesktop === 'listening' || browserRecognizer) {
      say(browserRecognizer ? 'Microphone stopped' : 'Offline microphone stopped');
      stop();
      return;
    }
    isSameSpeaker = rememberSpeaker();
    try {
      if (desktop) await startOnDesktop(desktop);
      else startInBrowser();
    } catch (error) {
      say(`Microphone could not start: ${messageOf(error)}`, 'failure');
    }
  }

  const unsubscribe = desktop?.onASREvent?.(({ event, text }) => {
    if (event === 'ready') isReady = true;
    if (onDesktop !== 'listening') return;
    if (event === 'ready') sayReady();
    else if (event === 'speech' && text.trim() !== '') hear(text.trim());
    else if (event === 'error') {
      stop();
      say(
        'Offline VESK speech recognition unavailable; typed requests remain available.',
        'failure',
      );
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
