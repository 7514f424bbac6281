// Speaking in the voice window: the greeting, and the narration of a result.

import type { VeskDesktop } from '../../common/desktop-bridge.js';
import { cutText, messageOf } from '../../common/text.js';
import { playRecording } from '../narration/player.js';
import { createNarrator, NarrationInterrupted, type NarrationService } from '../narration.js';
import { adviceOnFailure, promisedVoice } from '../spoken-answers.js';
import type { HudSession, HudTurnResult, VoiceJobHandle } from '../vesk-standalone-session.js';
import type { Display } from './display.js';
import type { Microphone } from './microphone.js';

const LONGEST_GREETING_MS = 6500;
const PATIENCE = { polls: 120, intervalMs: 2500 };
const UNAVAILABLE = 'VESK voice unavailable';
const TEXTS = {
  notAccepted: UNAVAILABLE,
  failed: UNAVAILABLE,
  // An interruption is the member's own doing, and never shown.
  interrupted: UNAVAILABLE,
  interruptedBeforePlayback: UNAVAILABLE,
  notReady: 'The VESK speaker is unavailable; the text answer remains available',
  voiceChanged: 'VESK voice model identity changed before playback',
};

function serviceFor(session: HudSession, result: HudTurnResult): NarrationService {
  let job: VoiceJobHandle;
  const cancel = () => session.voiceCancel(job);
  return {
    queue: async () => (job = await session.queueVoice(result)),
    status: () => session.voiceStatus(job),
    audio: () => session.voiceAudio(job),
    ...(result.type === 'report' ? {} : { cancel }),
  };
}

export function createSpeaker(options: {
  readonly desktop: Partial<VeskDesktop> | null;
  readonly session: HudSession;
  readonly display: Display;
  readonly microphone: Microphone;
}) {
  const { desktop, session, display, microphone } = options;
  const narrator = createNarrator();
  /** Stops the speech that is being prepared or played. */
  let speaking: AbortController | null = null;
  let stops = 0;

  function stop(): void {
    stops += 1;
    speaking?.abort();
    speaking = null;
    narrator.stop();
  }

  /** Keeps the microphone off around some speech, and listens again unless that was stopped. */
  async function withMicrophoneOff(speak: (signal: AbortSignal) => Promise<void>): Promise<void> {
    stop();
    const turn = new AbortController();
    speaking = turn;
    await microphone.stop();
    if (!turn.signal.aborted) await speak(turn.signal);
    if (turn.signal.aborted) return;
    speaking = null;
    await microphone.resume();
  }

  const showMissingGreeting = (error: unknown): void =>
    display.setMode(
      'listening',
      'VESK awake',
      `Approved VESK wake audio unavailable: ${cutText(messageOf(error), 110)}`,
    );

  /** Plays the greeting. Returns whether the microphone was closed for it. */
  async function greet(): Promise<boolean> {
    const noted = stops;
    // Listening goes on while the recording is fetched, so a command may come before it.
    const isWanted = (): boolean => stops === noted && !microphone.isMuted();
    const bytes = await desktop?.approvedWakeAudio?.().catch((error: unknown) => {
      if (isWanted()) showMissingGreeting(error);
    });
    if (!bytes || !isWanted()) return false;
    await withMicrophoneOff(async (signal) => {
      display.setVoice('SPEAKING');
      const greeting = playRecording(new Blob([new Uint8Array(bytes)], { type: 'audio/wav' }));
      const limit = setTimeout(greeting.stop, LONGEST_GREETING_MS);
      signal.addEventListener('abort', greeting.stop);
      await greeting.started.catch((error: unknown) => {
        if (!signal.aborted) showMissingGreeting(error);
      });
      await greeting.ended;
      clearTimeout(limit);
    });
    return true;
  }

  async function narrate(result: HudTurnResult, signal: AbortSignal): Promise<void> {
    const { revision, organization } = session.state();
    if (result.organizationId !== organization?.id) {
      throw new Error('Organization changed before playback');
    }
    const isCurrent = (): boolean => !signal.aborted && session.state().revision === revision;
    const showPreparing = (status: string): void => {
      if (isCurrent()) display.setMode('speaking', 'Preparing VESK voice', status, 'THINKING');
    };
    async function expectVoice(): Promise<string> {
      showPreparing("Checking VESK's authenticated speaker and safe available RAM.");
      const lack = 'VESK voice prerequisites are not available on this owner node';
      const voice =
        result.type === 'answer' ? promisedVoice(await session.voiceReadiness(), lack) : '';
      showPreparing(`${voice || 'Signed VESK voice'} is generating this organization's audio.`);
      return voice;
    }
    const { voice, ended } = await narrator.speak({
      service: serviceFor(session, result),
      isCurrent,
      expectVoice,
      patience: PATIENCE,
      endsOnPause: true,
      texts: TEXTS,
    });
    const speaker = voice || 'Verified VESK voice';
    display.setMode('speaking', 'VESK speaking', `${speaker} · ${organization.name}`);
    const end = await ended;
    if (end === 'failed') throw new Error(UNAVAILABLE);
    if (end === 'stopped') return;
    const opensNow = microphone.opensByItself && !microphone.isMuted();
    if (!opensNow) return display.showClosedMicrophone();
    display.setMode(
      'idle',
      'VESK wake word ready',
      'VESK finished speaking. Say VESK to continue.',
    );
  }

  const play = (result: HudTurnResult): Promise<void> =>
    withMicrophoneOff(async (signal) => {
      display.showNote('');
      try {
        await narrate(result, signal);
      } catch (error) {
        if (error instanceof NarrationInterrupted) return;
        const message = messageOf(error);
        display.showError(message);
        display.showNote(`${message} ${adviceOnFailure(error)}`.trim());
        display.showPanel(true);
      }
    });

  return { isSpeaking: (): boolean => speaking !== null, stop, greet, play };
}
