// What the page says while edits wait for their member: a line above every page, and a sentence beside
// each confirmation.

import type { Page, Say } from '../ui/page.js';
import type { PageModules } from './modules.js';
import type { WaitingEdits, WaitingKind } from './waiting-edits.js';

const NOTICES: Readonly<Record<WaitingKind, string>> = {
  // Chats, uploaded files and protected records arrive all the same: they go to the node by ways of their own.
  held: 'Older changes of yours wait for you to look at them. Until then, nobody else sees your changes.',
  former: 'Changes that you made here with your earlier account were never sent to the others.',
  unshared: 'Changes of yours are only on this device, since viewers can’t share changes.',
};

export function showWaitingEdits(
  page: Pick<Page, 'stand'>,
  waiting: WaitingEdits,
  modules: PageModules,
): void {
  for (const kind of ['held', 'former', 'unshared'] as const) {
    page.stand(`${kind}-edits`, () => {
      if (waiting(kind).length === 0) return null;
      const run = async (): Promise<void> => (await modules.load('reviewHeldEdits'))(kind);
      return { text: NOTICES[kind], action: { label: 'Look at them', run } };
    });
  }
}

const NOT_SEEN_YET = 'The others will see it once you have looked at your older changes.';

/**
 * Adds to whatever confirms a change that nobody else sees it yet. Each part of the page words its own
 * confirmation, and shows it as soon as the change is on the disk.
 */
export function createConfirmations(say: Say) {
  let isHeldBack = false;
  return {
    /** The next notice, if it comes at once, confirms a change that is held back. */
    holdBack(): void {
      isHeldBack = true;
      setTimeout(() => {
        isHeldBack = false;
      });
    },
    toast: ((message, outcome) => {
      const isConfirmation = isHeldBack && outcome !== 'failure';
      isHeldBack = false;
      say(isConfirmation ? `${message.replace(/\.$/, '')}. ${NOT_SEEN_YET}` : message, outcome);
    }) satisfies Say,
  };
}
