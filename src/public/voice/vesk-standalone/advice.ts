// What the voice window says beside a result: why it can't be heard, and what it leaves to the member.

import { adviceOnAnswer, adviceOnHearing, adviceOnManager } from '../next-steps.js';
import { whyNotSpoken } from '../spoken-answers.js';
import type { HudSession, HudTurnResult } from '../vesk-standalone-session.js';
import { asksProviders } from '../vesk-voice-hud/providers.js';

const NOT_ASKED =
  'No outside provider was asked, since this window can’t do that. In Wovent, open More, Universal AI Bridge, and press “Speak to VESK about AI providers”.';

/** Why a result can only be read; empty when it can be heard. */
export const whySilent = (result: HudTurnResult): string =>
  result.type === 'answer' ? whyNotSpoken(result.receipt) : '';

export async function adviceBelow(
  session: HudSession,
  result: HudTurnResult,
  request: string,
): Promise<string> {
  const onAnswer = result.type === 'answer' && adviceOnAnswer(request, result.receipt);
  const onOrder =
    result.type === 'manager' &&
    (await adviceOnManager(session.request, result.intent, result.manager));
  const isHeard = result.type === 'report' || (result.type === 'answer' && !whySilent(result));
  const hearing = isHeard ? adviceOnHearing(result.text) : '';
  const notStored = result.type === 'answer' && result.notStored;
  const notAsked = result.type !== 'switch' && asksProviders(request) && NOT_ASKED;
  return [notAsked, notStored, onAnswer, onOrder, hearing].filter(Boolean).join(' ');
}
