// What the page says while edits wait for their member: a line above every page, and a sentence beside
// each confirmation.

import type { Page, Say } from '../ui/page.js';
import type { PageModules } from './modules.js';
import type { WaitingEdits, WaitingKind } from './waiting-edits.js';

/** Chats, uploaded files and protected records arrive all the same: they go to the node by ways of their own. */
const NOT_SEEN = 'Until then, nobody else sees your changes.';

const NOTICES: readonly (readonly [kind: WaitingKind, text: (count: number) => string])[] = [
  [
    'held',
    (count) =>
      count === 1
        ? `An older change waits for you to look at it. ${NOT_SEEN}`
        : `${count} older changes wait for you to look at them. ${NOT_SEEN}`,
  ],
  [
    'former',
    (count) =>
      count === 1
        ? 'A change that you made here with your earlier account was never sent to the others.'
        : `${count} changes that you made here with your earlier account were never sent to the others.`,
  ],
  [
    'unshared',
    (count) =>
      count === 1
        ? 'A change of yours is only on this device, since viewers can’t share changes.'
        : `${count} changes of yours are only on this device, since viewers can’t share changes.`,
  ],
];

export function showWaitingEdits(
  page: Pick<Page, 'stand'>,
  waiting: WaitingEdits,
  modules: PageModules,
): void {
  for (const [kind, textFor] of NOTICES) {
    page.stand(`${kind}-edits`, () => {
      const { length } = waiting(kind);
      if (length === 0) return null;
      const run = async (): Promise<void> => (await modules.load('reviewHeldEdits'))(kind);
      const label = length === 1 ? 'Look at it' : 'Look at them';
      return { text: textFor(length), action: { label, run } };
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
