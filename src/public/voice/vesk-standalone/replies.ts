// The reply in the voice window, and the lines above and below it.

import { messageOf } from '../../common/text.js';
import { adviceOnFailure } from '../spoken-answers.js';
import type { HudSession, HudTurnResult } from '../vesk-standalone-session.js';
import { adviceBelow, whySilent } from './advice.js';
import type { Display } from './display.js';
import type { TypedRequest } from './typed-request.js';

export function createReplies(
  session: HudSession,
  display: Display,
  typed: TypedRequest,
  /** Names a request that got no answer. */
  passOver: (request: string) => void,
) {
  let latest: HudTurnResult | null = null;

  /** Adds to what the manager says whose permission has run out. */
  async function explain(result: HudTurnResult, silence: string): Promise<void> {
    const ended = await session.endedWeeks();
    if (ended && latest === result) display.showNote(`${silence} ${ended}`.trim());
  }

  async function advise(result: HudTurnResult, request: string): Promise<void> {
    const advice = await adviceBelow(session, result, request);
    if (latest === result) display.showAdvice(advice);
  }

  /** Returns whether the result is to be spoken now. */
  function showText(result: HudTurnResult, isToBeHeard: boolean): boolean {
    if (result.type === 'switch') {
      display.showReply(result.message);
      display.setMode('idle', 'Organization selected', result.message);
      return false;
    }
    const silence = whySilent(result);
    latest = result;
    const { organizations } = session.state();
    const organizationName = organizations.find(({ id }) => id === result.organizationId)?.name;
    display.showReply(result.text, {
      canBeHeard: silence === '',
      ...(organizationName && { organizationName }),
    });
    display.showNote(silence);
    if (result.type === 'manager') void explain(result, silence);
    if (isToBeHeard && silence === '') {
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

  return {
    latest: (): HudTurnResult | null => latest,

    forget(): void {
      latest = null;
      display.showReply('');
      display.showNote('');
      display.showAdvice('');
    },

    /** Returns whether the result is to be spoken now. */
    showResult(result: HudTurnResult, request: string, isToBeHeard: boolean): boolean {
      const isSpoken = showText(result, isToBeHeard);
      typed.settle(request);
      void advise(result, request);
      return isSpoken;
    },

    showFailure(error: unknown, request: string): void {
      // The member may be writing the next one.
      if (!typed.holds(request)) passOver(request);
      display.showError(error);
      display.showReply(messageOf(error));
      display.showNote(adviceOnFailure(error));
      display.showPanel(true);
      typed.showUnsent(request);
    },
  };
}
