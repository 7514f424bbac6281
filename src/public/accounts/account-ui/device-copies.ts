// After a sign-out, the offer to remove what this browser keeps of the member's organizations. The
// copies stay unless somebody asks for this, since most people sign in again on the same device.

import { messageOf } from '../../common/text.js';
import { whileDisabled } from '../../ui/buttons.js';
import { byId } from '../../ui/elements.js';
import { html } from '../../ui/markup.js';
import { elementOf, update } from '../../ui/render.js';

/** Completes with how many copies are gone and how many stay, or null while other windows are open. */
export type RemoveCopies = () => Promise<{
  readonly removed: number;
  readonly kept: number;
} | null>;

const EXPLANATION =
  'This browser keeps a copy of your organizations. Does somebody else get this device?';

function outcomeText(outcome: Awaited<ReturnType<RemoveCopies>>): string {
  if (!outcome) {
    return 'Wovent is open in another window or tab of this browser. Close that one and press the button again.';
  }
  const { removed, kept } = outcome;
  if (kept === 0) {
    return 'Removed. Chat messages and unfinished texts are still in this browser. If they must go too, delete the browser’s data for Wovent’s address.';
  }
  const waiting =
    'changes wait there that weren’t sent yet, or on which somebody has yet to decide';
  // The node may never take them: it may have lost the organization, or their author has left it.
  const otherwise =
    'If nobody needs what Wovent keeps in this browser, delete the browser’s data for its address.';
  return removed === 0
    ? `Nothing was removed, since ${waiting}. Sign in again with a connection. What needs a decision is named above every page. ${otherwise}`
    : `Removed, but for ${kept === 1 ? 'one organization' : `${kept} organizations`}: ${waiting}. ${otherwise}`;
}

export function createCopiesOffer(removeCopies: RemoveCopies) {
  const offer = elementOf(html`<section class="muted stack tight"></section>`);

  function draw(text: string, canRemove = true): void {
    const button = html`<button type="button">Remove the copies</button>`;
    update(offer, html`<p role="status">${text}</p>${canRemove && button}`);
  }

  async function remove(): Promise<void> {
    try {
      const outcome = await removeCopies();
      draw(outcomeText(outcome), outcome?.kept !== 0);
    } catch (error) {
      draw(`Nothing was removed: ${messageOf(error)}`);
    }
  }
  offer.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest('button');
    if (button) void whileDisabled(button, remove);
  });

  return {
    show(): void {
      draw(EXPLANATION);
      byId('accountMessage', HTMLElement).after(offer);
    },
    hide: (): void => offer.remove(),
  };
}
