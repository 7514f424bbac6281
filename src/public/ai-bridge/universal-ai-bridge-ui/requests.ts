// Asking providers: one by the member, or up to three through VESK, who also reads out their briefing.

import { isOwnerOrAdmin } from '../../common/roles.js';
import { is } from '../../common/shapes.js';
import { NarrationInterrupted, type Narrator, narrationService } from '../../voice/narration.js';
import {
  type BridgeWorkReceipt,
  ConnectionScope,
  LONGEST_PROMPT,
  Purpose,
} from '../bridge-answers.js';
import { askServices } from '../paid-requests.js';
import { COORDINATION_BOX, readFields } from './entries.js';
import {
  type Acting,
  type Coordination,
  keyOf,
  routeOf,
  type Speech,
  splitKey,
  whileBusy,
} from './state.js';

/**
 * Sends the member's request to AI services and puts the answers into the page's state, where the
 * markup picks them up. run() asks one provider and fills the receipt; coordinate() asks up to
 * three and fills the coordination, which hearBriefing() needs before it can have anything read
 * out. Input is checked before a request goes out, and an answer is stored only after isOwn() has
 * matched it with the current member and organization. Refusals are thrown as errors for the
 * caller to show.
 */
const MOST_COORDINATED = 3;
/**
 * Stricter than the limit run() applies, and checked after trimming: nine letters between spaces
 * are refused.
 */
const Instruction = is.text({ min: 10, max: 1800 });

/**
 * The member may sign out or switch organizations while a provider is still working. So the
 * session has to be current, and the answer has to name this same organization and member.
 */
const isOwn = ({ workspace, user, isCurrent }: Acting, answer: unknown): boolean =>
  isCurrent() &&
  is.object({ organizationId: is.oneOf(workspace.id), requestedBy: is.oneOf(user.id) })(answer);

/**
 * These are exact values: a briefing that says an external action was executed, or that no review
 * is needed, is turned down as a whole.
 */
const UnreviewedBriefing = is.object({
  voiceIdentity: is.oneOf('VESK'),
  requiresHumanReview: is.oneOf(true),
  externalActionExecuted: is.oneOf(false),
});

/**
 * Both kinds of request go through here, so the route, the token and the check for a change of
 * session come from the same acting member.
 */
const ask = ({ workspace, token, isCurrent }: Acting, route: string, body: object) =>
  askServices(routeOf(workspace.id, route), token, body, isCurrent);

export async function run(acting: Acting): Promise<void> {
  const { state, notify } = acting;
  const entered = readFields(state.entries);
  const { scope, provider } = splitKey(entered.bridgeConnection);
  if (!ConnectionScope(scope) || !Purpose(entered.bridgePurpose)) {
    throw new Error('Select a connected provider and work type');
  }
  const prompt = entered.bridgePrompt.trim();
  // The node would only say that something is wrong with the request.
  if (prompt.length > LONGEST_PROMPT) {
    throw new Error(
      `Shorten your request to ${LONGEST_PROMPT} characters. It has ${prompt.length}.`,
    );
  }
  // Set before the request, because runPanel() pairs it with the error to give advice when the
  // request fails.
  state.asked = provider;
  await whileBusy(acting, async () => {
    const answer = await ask(acting, 'run', {
      provider,
      scope,
      prompt,
      purpose: entered.bridgePurpose,
      consentToExternalTransfer: entered.bridgeTransfer,
    });
    // Checked before the receipt is set, so a foreign answer never gets onto the page.
    if (!isOwn(acting, answer)) {
      throw new Error('AI result belongs to a different organization or user');
    }
    state.receipt = answer as BridgeWorkReceipt;
    notify('Model work completed. Review before saving.');
  });
}

export async function coordinate(acting: Acting, narrator: Narrator): Promise<void> {
  const { state, role, notify } = acting;
  if (!isOwnerOrAdmin(role)) {
    throw new Error(
      'VESK multi-provider coordination requires organization owner/admin authorization',
    );
  }
  const entered = readFields(state.entries);
  // Read from the document and not from the state, so what counts is what is ticked at this
  // moment.
  const boxes = document.querySelectorAll<HTMLInputElement>(`[name="${COORDINATION_BOX}"]:checked`);
  const keys = Array.from(boxes, ({ value }) => value);
  if (keys.length === 0 || keys.length > MOST_COORDINATED) {
    throw new Error('Select one to three connected AI providers for VESK');
  }
  const prompt = entered.bridgePrompt.trim();
  if (!Instruction(prompt))
    throw new Error("VESK's provider instruction must be 10–1800 characters");
  if (!entered.bridgeTransfer) {
    throw new Error(
      'Approve this exact provider data transfer before VESK coordinates external AI',
    );
  }
  const question = `VESK will send this instruction to ${keys.join(', ')}. Their original written responses will be retained for review and only VESK may speak the summary. Continue?`;
  if (!confirm(question)) return;

  // Unlike run(), this falls back to a general purpose when none is chosen.
  const chosen = Purpose(entered.bridgePurpose) ? entered.bridgePurpose : 'general';
  const assignments = keys.map((key) => {
    // The boxes may be older than the list, so each key is looked up again. One that has gone
    // stops the whole request before anything is sent.
    const connection = state.status?.connected.find((each) => keyOf(each) === key);
    if (!connection) throw new Error('Connection changed; refresh the organization first');
    const { scope, provider } = connection;
    // With "research" chosen, the provider anthropic still gets "review", and the others get
    // "research".
    return { scope, provider, prompt, purpose: provider === 'anthropic' ? 'review' : chosen };
  });
  await whileBusy(acting, async () => {
    const answer = await ask(acting, 'coordinate', {
      assignments,
      corraDraftRequested: entered.bridgeCorraDraft,
      consentToExternalTransfer: true,
    });
    const isAttributed = isOwn(acting, answer) && UnreviewedBriefing(answer);
    if (!isAttributed) {
      throw new Error('VESK response is missing authenticated organization attribution');
    }
    // Stops the old briefing before the new one takes its place, so that the voice doesn't go on
    // reading something the page no longer shows. A refused answer doesn't get this far and leaves
    // the playback alone.
    narrator.stop();
    state.coordination = answer as typeof answer & Coordination;
    notify(
      'VESK collected attributed provider results. Review source responses before approving drafts.',
    );
  });
}

export async function hearBriefing(acting: Acting, narrator: Narrator): Promise<void> {
  const { state, workspace, token, isCurrent, notify, onUpdated } = acting;
  const { coordination } = state;
  if (!coordination || !isOwn(acting, coordination)) {
    throw new Error('This VESK briefing belongs to another member or organization');
  }
  // Besides its flag, this object serves as the mark of this one playback: end() compares it by
  // identity.
  const speech: Speech = { isHeard: false };
  /** Another narration may have replaced this one. */
  function end(how?: string): void {
    // If the briefing is started a second time, the end of the first must not clear the speech of
    // the second.
    if (state.speech === speech) state.speech = null;
    onUpdated();
    if (how === 'failed') notify('VESK voice unavailable: The recording broke off', 'failure');
  }
  state.speech = speech;
  onUpdated();
  try {
    // Resolves once there is something to hear, not when it is over. A hundred polls 2.5 seconds
    // apart give the voice about 250 seconds to get ready.
    const { voice, ended } = await narrator.speak({
      service: narrationService({
        base: routeOf(workspace.id, 'voice'),
        body: { coordinationId: coordination.coordinationId },
        token,
        audioDenied: 'Verified VESK audio was denied',
      }),
      isCurrent,
      patience: { polls: 100, intervalMs: 2500 },
      texts: {
        notAccepted: 'VESK voice did not accept its server-verified briefing',
        failed: 'VESK voice worker stopped',
        interrupted: 'VESK voice cancelled on organization change',
        interruptedBeforePlayback: 'Voice stopped before playback',
        notReady: 'VESK voice is not ready; written sources remain available',
      },
    });
    speech.isHeard = true;
    onUpdated();
    // Not awaited, so that the notice below appears while VESK is speaking. A recording that
    // breaks off arrives here as "failed" and not as an exception.
    void ended.then(end);
    const label = voice && ` (${voice})`;
    notify(
      `Speaking with the established VESK voice. Provider evidence remains separately attributed.${label}`,
    );
  } catch (error) {
    end();
    // Being replaced by another narration is no failure, so the member isn't told. Anything else
    // goes on to the caller.
    if (!(error instanceof NarrationInterrupted && error.isReplaced)) throw error;
  }
}
