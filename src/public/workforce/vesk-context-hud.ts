// The coach's panel: what the rules suggest for the work at hand, and the request for a review. It
// stands in the item editor while that is open, and above the page's content otherwise.

import { fieldsOf } from '../common/fields.js';
import { isOwnerOrAdmin } from '../common/roles.js';
import { areFunctions } from '../common/shapes.js';
import { textOf } from '../common/text.js';
import { whileDisabled } from '../ui/buttons.js';
import { byId } from '../ui/elements.js';
import { html, type Markup, markupText } from '../ui/markup.js';
import { withPlace } from '../ui/node-calls.js';
import type { HttpMethod, Say } from '../ui/page.js';
import { elementOf } from '../ui/render.js';
import { useStyles } from '../ui/styles.js';
import { type DeliveredWork, earlierOrder, toldEarlier, wordsForToday } from './earlier-order.js';
import {
  type CoachObservation,
  type CoachProposal,
  proposeVESKContext,
} from './vesk-context-coach.js';
import { whyNotBegun } from './why-not-asked.js';

useStyles('./vesk-context-hud.css', import.meta.url);

/** The signed-in member in the active organization. */
interface CoachContext {
  readonly organizationId: string;
  readonly organizationName: string;
  readonly userId: string;
  readonly memberRole: string;
}

const REVIEW_FOLLOWS =
  'AI employees now write the review. You will find it under More, AI Workforce, among the receipts.';

const keyOf = ({ organizationId, userId, activity, recordId, revision }: CoachProposal): string =>
  [organizationId, userId, activity, recordId ?? '', revision].join(':');

const inWords = ({ activity }: CoachProposal): string =>
  activity === 'controlledDocument' ? 'controlled document' : activity;

const adviceOf = ({ suggestions, canRequestTeam }: CoachProposal): Markup => html`<ul>
    ${suggestions.map(({ message }) => html`<li>${message}</li>`)}
  </ul>
  <div class="coach-review">
    <p class="muted">
      Suggestions for this signed-in user. No draft content was sent.
      ${
        canRequestTeam
          ? 'You can request VESK to coordinate a specialist review.'
          : 'Only an organization manager can assign AI employee work.'
      }
    </p>
    ${
      canRequestTeam
        ? html`<button type="button" data-coach="request">Request specialist review</button>`
        : html`<span class="badge">Manager approval required for delegation</span>`
    }
  </div>`;

/**
 * The panel takes up one line, because it also appears on pages that have nothing to do with the
 * work that it is about.
 */
const panelOf = (
  proposal: CoachProposal,
  organizationName: string,
  isAboutDraft: boolean,
): Markup => {
  const { length } = proposal.suggestions;
  return html`<section class="coach" aria-label="VESK contextual assistance">
    <details>
      <summary>
        <b>VESK <span>· Workspace assistant</span></b>
        <span class="truncate">${length} ${length === 1 ? 'suggestion' : 'suggestions'}${!isAboutDraft && ` for “${proposal.title}”`}</span>
      </summary>
      <p class="muted">VESK noticed ${inWords(proposal)} work in ${organizationName || 'this organization'}</p>
      ${adviceOf(proposal)}
    </details>
    <button type="button" class="quiet" data-coach="dismiss" aria-label="Dismiss this VESK suggestion">
      Dismiss
    </button>
  </section>`;
};

/** Makes the page's one panel. */
export function mountVESKContextHUD({
  getContext,
  request,
  notify,
  findDelivered,
}: {
  /** The active membership, or null. */
  readonly getContext: () => CoachContext | null;
  readonly request: (path: string, method: HttpMethod, body: unknown) => Promise<unknown>;
  readonly notify: Say;
  /** What these assignments have brought, the last first. */
  readonly findDelivered: (assignmentIds: readonly string[]) => readonly DeliveredWork[];
}) {
  if (!areFunctions(getContext, request, notify, findDelivered)) {
    throw new Error('VESK context assistant requires signed-in context and request handlers');
  }
  const editor = byId('itemDialog', HTMLDialogElement);
  const dismissed = new Set<string>();
  let active: CoachProposal | null = null;
  /** Advice on an open editor's draft ends with that editor. */
  let isAboutDraft = false;
  let isBusy = false;
  let revisions = 0;
  let panel: HTMLElement | null = null;
  let shown = '';

  /** The context, when the proposal was made for the same member of the same organization. */
  function contextOf(proposal: CoachProposal): CoachContext | null {
    const context = getContext();
    const isSame =
      context?.organizationId === proposal.organizationId && context.userId === proposal.userId;
    return isSame ? context : null;
  }

  function contentNow(): Markup | null {
    const context = active && contextOf(active);
    if (!active || !context || active.held || dismissed.has(keyOf(active))) return null;
    if (isAboutDraft && !editor.open) return null;
    return panelOf(active, context.organizationName, isAboutDraft);
  }

  function render(): void {
    const host = editor.open ? byId('itemForm', HTMLFormElement) : byId('view', HTMLElement);
    const content = contentNow();
    const text = content ? markupText(content) : '';
    // The same panel in its place stays as it is, and keeps the focus.
    if (text === shown && (!panel || host.firstElementChild === panel)) return;
    const before = panel;
    const wasInPlace = host.firstElementChild === before;
    const height = before?.getBoundingClientRect().height ?? 0;
    const hadFocus = before?.contains(document.activeElement) === true;
    before?.remove();
    panel = content && elementOf(content);
    shown = text;
    if (panel) {
      host.prepend(panel);
      const review = panel.querySelector<HTMLButtonElement>('[data-coach="request"]');
      if (review) review.disabled = isBusy;
      const advice = panel.querySelector('details');
      if (advice) advice.open = before?.querySelector('details')?.open === true;
      // Fewer suggestions must not pull the fields away from under somebody who is typing.
      if (editor.open && wasInPlace) panel.style.minHeight = `${height}px`;
    }
    if (hadFocus) {
      const next =
        panel?.querySelector('summary') ??
        byId(editor.open ? 'itemDialogTitle' : 'view', HTMLElement);
      next.focus({ preventScroll: true });
    }
  }

  function clear(): void {
    active = null;
    revisions += 1;
    render();
  }

  function observe(observation: CoachObservation): CoachProposal | null {
    const context = getContext();
    if (!context?.organizationId || !context.userId) {
      clear();
      return null;
    }
    if (!observation.revision) revisions += 1;
    const revision = observation.revision || String(revisions);
    const proposal = proposeVESKContext({ ...observation, ...context, revision });
    if (proposal?.contentTransmitted) {
      throw new Error('VESK context observer may not transmit private draft contents');
    }
    active = proposal;
    isAboutDraft = editor.open;
    render();
    return proposal;
  }

  async function askForReview(
    proposal: CoachProposal,
    objective = proposal.proposedTeamObjective,
  ): Promise<void> {
    const { organizationId } = proposal;
    try {
      const answer = await request(`/api/ai/orgs/${organizationId}/telk/manager`, 'POST', {
        action: 'work',
        objective,
      });
      const manager = fieldsOf(fieldsOf(answer).manager);
      if (manager.organizationId !== organizationId) {
        throw new Error('Organization context mismatch');
      }
      const earlier = earlierOrder(manager);
      const told = earlier && toldEarlier(earlier, findDelivered(earlier.assignmentIds));
      const message = told ?? (textOf(manager.message) || 'VESK created a review assignment');
      // In another organization nobody could tell which one the question is about.
      if (earlier && earlier.state !== 'under-way' && contextOf(proposal)) {
        if (!confirm(`${message}\n\nHave it reviewed again, as it is now?`)) return;
        await askForReview(proposal, wordsForToday(objective));
        return;
      }
      notify(message);
      const next = manager.mission ? REVIEW_FOLLOWS : whyNotBegun(manager);
      if (next && !earlier) notify(next);
      dismissed.add(keyOf(proposal));
      // The member may be at other work by now, whose advice stays.
      if (active === proposal) active = null;
    } catch (error) {
      notify(`VESK review not assigned: ${withPlace(error, 160)}`, 'failure');
    }
  }

  async function requestReview(button: HTMLButtonElement): Promise<void> {
    const role = (active && contextOf(active)?.memberRole) ?? '';
    if (!active?.canRequestTeam || isBusy || !isOwnerOrAdmin(role)) return;
    const proposal = active;
    isBusy = true;
    await whileDisabled(button, () => askForReview(proposal));
    isBusy = false;
    const current = panel?.querySelector<HTMLButtonElement>('[data-coach="request"]');
    if (current) current.disabled = false;
    render();
  }

  editor.addEventListener('close', render);
  document.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest('[data-coach]') : null;
    if (!(button instanceof HTMLButtonElement)) return;
    if (button.dataset.coach === 'request') void requestReview(button);
    else if (active) {
      dismissed.add(keyOf(active));
      clear();
    }
  });

  return {
    /** The current proposal. */
    get active() {
      return active;
    },
    observe,
    render,
    clear,
  };
}

export type ContextHUD = ReturnType<typeof mountVESKContextHUD>;
