// Listening in the voice window: the desktop program's recognizer, or after a tap the browser's.

import type { RecognizerEvent, VeskDesktop } from '../../common/desktop-bridge.js';
import { messageOf } from '../../common/text.js';
import { type BrowserRecognizer, startBrowserRecognizer } from '../browser-recognizer.js';
import type { HudSession } from '../vesk-standalone-session.js';
import type { Display } from './display.js';

export function createMicrophone(options: {
  readonly desktop: Partial<VeskDesktop> | null;
  readonly session: HudSession;
  readonly display: Display;
  /** Whether VESK thinks or speaks; it must never hear its own voice. */
  readonly isOccupied: () => boolean;
  readonly onUtterance: (text: string) => void;
}) {
  const { desktop, session, display, isOccupied, onUtterance } = options;
  let isListening = false;
  let isMuted = false;
  let isStarting = false;
  /** Counts the stops, so that a start which one of them overtook knows it. */
  let stops = 0;
  let boundOrganizationId = '';
  let browserRecognizer: BrowserRecognizer | null = null;

  function organizationId(): string | undefined {
    const { user, organization } = session.state();
    return user?.mustChangePassword ? undefined : organization?.id;
  }

  const showListening = (status = 'Say VESK to wake me.'): void =>
    display.setMode('listening', 'VESK listening', status);
  const showUnavailable = (status: string): void =>
    display.setMode('error', 'Microphone unavailable', status);

  function hear(text: string): void {
    if (isListening && !isMuted && organizationId() === boundOrganizationId) onUtterance(text);
  }

  async function stop(): Promise<void> {
    stops += 1;
    isListening = false;
    browserRecognizer?.abort();
    browserRecognizer = null;
    await desktop?.stopASR?.().catch(() => {});
  }

  async function startOnDesktop(): Promise<'started' | 'unavailable' | 'overtaken'> {
    if (!desktop?.startASR) return 'unavailable';
    const noted = stops;
    isStarting = true;
    const refusal = await desktop.startASR().then(
      (start) =>
        start.started ? '' : start.reason || 'Approved offline recognizer is unavailable',
      (error: unknown) => `Offline VESK recognizer: ${messageOf(error)}`,
    );
    const isOvertaken = stops !== noted || organizationId() !== boundOrganizationId;
    if (isOvertaken) await stop();
    isStarting = false;
    if (isOvertaken) return 'overtaken';
    if (refusal !== '') {
      showUnavailable(refusal);
      return 'unavailable';
    }
    isListening = true;
    showListening('Say VESK to wake me. No tap required.');
    return 'started';
  }

  function startInBrowser(): void {
    browserRecognizer?.abort();
    browserRecognizer = startBrowserRecognizer({
      continuous: true,
      onSpeech: hear,
      onError(code) {
        isListening = false;
        display.setMode('error', 'Recognition stopped', `Microphone: ${code}`);
      },
      onEnd() {
        // A browser gives up after some silence; the window must not go on claiming to listen.
        if (isListening) {
          display.setMode('idle', 'Tap the wave to speak', 'Authorized organization assistant');
        }
        isListening = false;
        browserRecognizer = null;
      },
    });
    if (!browserRecognizer) {
      throw new Error('Offline Vosk or browser speech recognition is unavailable');
    }
    isListening = true;
    showListening();
  }

  async function start(id: string, { isTap }: { readonly isTap: boolean }): Promise<void> {
    boundOrganizationId = id;
    display.showChooser(false);
    const outcome = await startOnDesktop();
    // Whatever overtook this start could not listen again while it was under way.
    if (outcome === 'overtaken') await resume();
    // A browser grants its microphone only to a gesture.
    else if (outcome === 'unavailable' && isTap) startInBrowser();
  }

  /** Listens again without a tap, unless something speaks against it. */
  async function resume(): Promise<void> {
    if (isListening && organizationId() !== boundOrganizationId) await stop();
    const id = organizationId();
    if (!desktop?.startASR || !id || isMuted || isListening || isStarting || isOccupied()) return;
    await start(id, { isTap: false });
  }

  function mute(): Promise<void> {
    isMuted = true;
    boundOrganizationId = '';
    return stop();
  }

  async function tap(): Promise<void> {
    if (isOccupied() || isStarting) return;
    const id = organizationId();
    if (!id) throw new Error('Sign in and link an authorized organization before listening');
    if (isListening) {
      display.setMode('muted', 'VESK microphone muted', 'Tap the wave to resume listening');
      return mute();
    }
    isMuted = false;
    return start(id, { isTap: true });
  }

  desktop?.onASREvent?.(({ event, text, error_type }: RecognizerEvent) => {
    if (!isListening) return;
    if (event === 'speech' && text.trim() !== '') hear(text.trim());
    else if (event === 'ready') showListening();
    else if (event === 'error') {
      isListening = false;
      showUnavailable(`Offline recognition failed: ${error_type || 'device error'}`);
    }
  });

  return {
    isListening: (): boolean => isListening,
    isMuted: (): boolean => isMuted,
    unmute(): void {
      isMuted = false;
    },
    mute,
    stop,
    resume,
    tap,
  };
}

export type Microphone = ReturnType<typeof createMicrophone>;
