// The voice window's cycle: listen, wake, think, answer, speak, and listen again.

import type { VeskDesktop } from '../../common/desktop-bridge.js';
import { messageOf } from '../../common/text.js';
import { EMPLOYEES_ARE_BUSY } from '../../workforce/signed-execution.js';
import { NOTHING_ORDERED } from '../../workforce/why-not-asked.js';
import { adviceOnQuestion, answerWithoutStop, ONLY_SILENT } from '../next-steps.js';
import { choiceNamedIn, declines, type OpenQuestion } from '../request-destination.js';
import { setupAdviceFor } from '../spoken-answers.js';
import { classifyVESKManagerIntent } from '../vesk-manager-intent.js';
import type { HudSession, HudTurnResult } from '../vesk-standalone-session.js';
import { classifyVESKWake, FOLLOW_UP_MS } from '../vesk-wake-guard.js';
import { adviceBelow, whySilent } from './advice.js';
import type { Display } from './display.js';
import { createMicrophone } from './microphone.js';
import { createSpeaker } from './speaker.js';

const INVITATION = "I'm listening. What do you need?";

interface Asking {
  readonly isSpoken: boolean;
  /** The organization that the member chose when they were asked for it. */
  readonly chosenId?: string;
}

export function createConversation(
  desktop: Partial<VeskDesktop> | null,
  session: HudSession,
  display: Display,
) {
  let isBusy = false;
  /** Counts the requests. A stop doesn't wait for the one before, whose answer nobody wants then. */
  let latest = 0;
  /** Completes when the latest request is answered, and the answer spoken. */
  let turnEnd: Promise<void> = Promise.resolve();
  /** Whether the member wants to read the answer that is awaited, and not to hear it. */
  let isQuiet = false;
  let lastResult: HudTurnResult | null = null;
  let openQuestion: (OpenQuestion & { readonly isSpoken: boolean }) | null = null;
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
      if (microphone.opensByItself) display.setMode('idle', 'VESK wake word ready', invitation);
      else display.showClosedMicrophone();
    }
  }

  function forgetReply(): void {
    lastResult = null;
    openQuestion = null;
    display.showReply('');
    display.showNote('');
    display.showAdvice('');
    display.showQuestion(null);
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

  /** Adds to what the manager says whose permission has run out. */
  async function explain(result: HudTurnResult, silence: string): Promise<void> {
    const ended = await session.endedWeeks();
    if (ended && lastResult === result) display.showNote(`${silence} ${ended}`.trim());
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
    const { organizations } = session.state();
    const organizationName = organizations.find(({ id }) => id === result.organizationId)?.name;
    display.showReply(result.text, {
      canBeHeard: silence === '',
      ...(organizationName && { organizationName }),
    });
    display.showNote(silence);
    if (result.type === 'manager') void explain(result, silence);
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

  async function showAdvice(result: HudTurnResult, request: string): Promise<void> {
    const { text, mustBeSeen } = await adviceBelow(session, result, request);
    if (lastResult !== result) return;
    display.showAdvice(text);
    if (mustBeSeen) display.showPanel(true);
  }

  function showFailure(error: unknown, request: string): void {
    display.showError(error);
    display.showReply(messageOf(error));
    display.showNote(setupAdviceFor(messageOf(error)));
    display.showAdvice(adviceOnQuestion(request));
    display.showPanel(true);
    display.showUnsent();
  }

  async function process(
    text: string,
    { isSpoken, chosenId }: Asking,
    isLatest: () => boolean,
  ): Promise<HudTurnResult | null> {
    const { revision } = session.state();
    speaker.stop();
    await microphone.stop();
    if (session.state().revision !== revision || (isSpoken && microphone.isMuted())) return null;
    const work = "Verifying organizational records and VESK's signed response.";
    function showWork(isBusy: boolean): void {
      if (!isLatest()) return;
      display.setMode('thinking', 'VESK thinking', isBusy ? EMPLOYEES_ARE_BUSY : work);
    }
    showWork(false);
    try {
      // Whoever speaks may be too far away for a dialog, and until it is answered VESK hears nothing.
      const isWanted = isSpoken || (await session.wantsOrder(text, chosenId));
      if (!isWanted) throw new Error(NOTHING_ORDERED);
      return await session.process(text, { isWanted: isLatest, onBusy: showWork }, chosenId);
    } catch (error) {
      if (isLatest()) showFailure(error, text);
      return null;
    } finally {
      // A request that names another organization switches the window to it, even when the request
      // then fails.
      display.showSession(session.state());
    }
  }

  function questionBefore(text: string): OpenQuestion | null {
    try {
      return session.questionBefore(text);
    } catch {
      // Processing the request fails for the same reason, and shows it.
      return null;
    }
  }

  /** Keeps a request back until its member has said where it shall go. */
  async function holdBack(question: OpenQuestion, isSpoken: boolean): Promise<void> {
    forgetReply();
    openQuestion = { ...question, isSpoken };
    display.showQuestion(question);
    display.showPanel(true);
    speaker.stop();
    await microphone.resume();
  }

  /** After an order that stops no work. The answer that is shown or awaited can still be read. */
  async function fallSilent(reply: string): Promise<void> {
    isQuiet = true;
    speaker.stop();
    display.showNote(reply);
    display.showPanel(true);
    if (isBusy) return;
    display.setMode('idle', 'VESK answered', reply);
    await microphone.stop();
    await microphone.resume();
  }

  async function ask(text: string, asking: Asking): Promise<void> {
    const asked = asking.chosenId ? null : openQuestion;
    const named = asked && choiceNamedIn(text, asked);
    if (asked && (named || declines(text))) {
      display.replaceTyped(text, asked.request);
      if (named) return choose(named.id);
      display.showSent(asked.request);
      forgetReply();
      return fallSilent(ONLY_SILENT);
    }
    const stop = session.stopOrderIn(text);
    if (isBusy && !stop) {
      const reason = 'The previous authorized request is still processing';
      display.setMode('thinking', 'VESK busy', reason);
      return;
    }
    display.showSent(text);
    const unstopped = answerWithoutStop(stop);
    if (unstopped && !openQuestion) return fallSilent(unstopped);
    const question = asking.chosenId ? null : questionBefore(text);
    if (question) return holdBack(question, asking.isSpoken);
    // Whoever says "That's enough" doesn't want to hear a report on it.
    isQuiet = stop !== '' && classifyVESKManagerIntent(text) !== 'stop';
    turnEnd = takeTurn(text, asking);
    return turnEnd;
  }

  async function takeTurn(text: string, asking: Asking): Promise<void> {
    const turn = (latest += 1);
    const isLatest = (): boolean => turn === latest;
    isBusy = true;
    isGreeted = false;
    forgetReply();
    const result = await process(text, asking, isLatest);
    if (!isLatest()) return;
    isBusy = false;
    const isToBeSpoken = result && showResult(result, asking.isSpoken && !isQuiet);
    if (result) void showAdvice(result, text);
    if (isToBeSpoken) await speaker.play(result);
    else if (result?.type !== 'switch') await microphone.resume();
  }

  /** Answers the question where the request that was kept back shall go. */
  async function choose(chosenId: string): Promise<void> {
    if (openQuestion) {
      await ask(openQuestion.request, { isSpoken: openQuestion.isSpoken, chosenId });
    }
  }

  return {
    refresh,
    ask,
    choose,
    isMuted: microphone.isMuted,

    /**
     * Forgets the answer that is shown or awaited. The requests of the next member, or in the next
     * organization, must not wait for it.
     */
    giveUp(): void {
      latest += 1;
      isBusy = false;
      turnEnd = Promise.resolve();
      forgetReply();
    },

    /** Completes when all requests are answered, also those that are made meanwhile. */
    async settled(): Promise<void> {
      let awaited: Promise<void>;
      do {
        awaited = turnEnd;
        await awaited.catch(() => {});
      } while (awaited !== turnEnd);
    },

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
