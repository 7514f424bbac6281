// The voice window's cycle: listen, wake, think, answer, speak, and listen again.

import type { VeskDesktop } from '../../common/desktop-bridge.js';
import { messageOf } from '../../common/text.js';
import { EMPLOYEES_ARE_BUSY } from '../../workforce/signed-execution.js';
import { CANNOT_BE_SPOKEN, canBeSpoken, setupAdviceFor } from '../spoken-answers.js';
import type { HudSession, HudTurnResult } from '../vesk-standalone-session.js';
import { classifyVESKWake, FOLLOW_UP_MS } from '../vesk-wake-guard.js';
import type { Display } from './display.js';
import { createMicrophone } from './microphone.js';
import { createSpeaker } from './speaker.js';

const INVITATION = "I'm listening. What do you need?";

/** Why a result can only be read; empty when it can be heard. */
function whySilent(result: HudTurnResult): string {
  if (result.type !== 'answer' || canBeSpoken(result.text)) return '';
  return result.notStored
    ? `${CANNOT_BE_SPOKEN} Nor was it stored for review: ${result.notStored}`
    : CANNOT_BE_SPOKEN;
}

export function createConversation(
  desktop: Partial<VeskDesktop> | null,
  session: HudSession,
  display: Display,
) {
  let isBusy = false;
  let lastResult: HudTurnResult | null = null;
  let wakeArmedUntil = 0;
  /** The greeting closes the microphone, so the time for a request begins when it is open again. */
  let isGreeted = false;

  const isOccupied = (): boolean => isBusy || speaker.isSpeaking();
  const microphone = createMicrophone({
    desktop,
    session,
    display,
    isOccupied,
    onUtterance: (text) => void hear(text).catch(display.showError),
    onReady() {
      if (!isGreeted) return undefined;
      isGreeted = false;
      wakeArmedUntil = Date.now() + FOLLOW_UP_MS;
      return INVITATION;
    },
  });
  const speaker = createSpeaker({ desktop, session, display, microphone });

  function refresh(): void {
    const state = session.state();
    display.showSession(state);
    if (!state.organization) {
      const advice = 'Join an organization in Wovent, then sign in here.';
      display.setMode('idle', 'No organization linked', advice);
    } else if (!microphone.isListening() && !isOccupied() && !microphone.isMuted()) {
      const invitation = `${state.organization.name} · Say VESK to begin`;
      display.setMode('idle', 'VESK wake word ready', invitation);
    }
  }

  function forgetReply(): void {
    lastResult = null;
    display.showReply('');
    display.showNote('');
  }

  function forgetWake(): void {
    wakeArmedUntil = 0;
    isGreeted = false;
  }

  async function hear(utterance: string): Promise<void> {
    const verdict = classifyVESKWake(utterance, { armedUntil: wakeArmedUntil });
    if (verdict.type === 'command') {
      forgetWake();
      await ask(verdict.text, { isSpoken: true });
    } else if (verdict.type === 'wake') {
      wakeArmedUntil = verdict.armedUntil;
      display.setMode('listening', 'VESK awake', INVITATION);
      isGreeted = true;
      if (!(await speaker.greet())) isGreeted = false;
    }
  }

  /** Returns whether the result is to be spoken now. */
  function showResult(result: HudTurnResult, isSpoken: boolean): boolean {
    if (result.type === 'switch') {
      display.setMode('idle', 'Organization selected', result.message);
      display.showReply(result.message);
      return false;
    }
    const silence = whySilent(result);
    lastResult = result;
    display.showReply(result.text, { canBeHeard: silence === '' });
    display.showNote(silence);
    // Whoever pressed Stop while VESK was thinking wants to hear nothing more.
    if (isSpoken && silence === '' && !microphone.isMuted()) {
      display.setMode('idle', 'VESK answered', 'Approved voice processing will start.');
      return true;
    }
    display.showPanel(true);
    display.setMode(
      'idle',
      'VESK answered',
      result.type === 'report'
        ? 'Source-backed report ready'
        : 'Signed response received · human review required',
    );
    return false;
  }

  function showFailure(error: unknown): void {
    if (!session.state().signedIn) return;
    display.showError(error);
    display.showReply(messageOf(error));
    display.showNote(setupAdviceFor(messageOf(error)));
    display.showPanel(true);
  }

  async function process(text: string, isSpoken: boolean): Promise<HudTurnResult | null> {
    const { revision } = session.state();
    speaker.stop();
    await microphone.stop();
    if (session.state().revision !== revision || (isSpoken && microphone.isMuted())) return null;
    const work = "Verifying organizational records and VESK's signed response.";
    const showWork = (isBusy: boolean): void =>
      display.setMode('thinking', 'VESK thinking', isBusy ? EMPLOYEES_ARE_BUSY : work);
    showWork(false);
    try {
      return await session.process(text, showWork);
    } catch (error) {
      showFailure(error);
      return null;
    } finally {
      // A request that names another organization switches the window to it, even when the request
      // then fails.
      display.showSession(session.state());
    }
  }

  async function ask(text: string, { isSpoken }: { readonly isSpoken: boolean }): Promise<void> {
    if (isBusy) {
      const reason = 'The previous authorized request is still processing';
      display.setMode('thinking', 'VESK busy', reason);
      return;
    }
    isBusy = true;
    isGreeted = false;
    forgetReply();
    const result = await process(text, isSpoken);
    isBusy = false;
    if (result && showResult(result, isSpoken)) await speaker.play(result);
    else if (result?.type !== 'switch') await microphone.resume();
  }

  return {
    refresh,
    ask,
    forgetReply,

    /** Shows the present session and begins to listen. */
    async begin(): Promise<void> {
      microphone.unmute();
      refresh();
      await microphone.resume();
    },

    async replay(): Promise<void> {
      if (lastResult && !isBusy) await speaker.play(lastResult);
    },

    async tap(): Promise<void> {
      if (speaker.isSpeaking()) speaker.stop();
      if (microphone.isListening()) forgetWake();
      await microphone.tap();
    },

    async stop(): Promise<void> {
      forgetWake();
      speaker.stop();
      if (!isBusy) {
        const advice = 'Tap the wave to resume wake-word listening';
        display.setMode('muted', 'VESK microphone muted', advice);
      }
      await microphone.mute();
    },
  };
}
