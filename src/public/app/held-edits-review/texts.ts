// What the review of waiting edits says, by the reason for which they wait.

import type { WaitingKind } from '../waiting-edits.js';

interface Action {
  readonly label: string;
  readonly question: (count: number) => string;
  readonly done: string;
}

interface DialogTexts {
  readonly title: (count: number) => string;
  readonly explanation: string;
  readonly keep: string;
  readonly discard: Action;
  /** Missing where nothing can be shared. */
  readonly reapply?: Action;
}

const changes = (count: number): string => (count === 1 ? '1 change' : `${count} changes`);

export const DIALOGS: Readonly<Record<WaitingKind, DialogTexts>> = {
  held: {
    title: (count) => `Review ${count} offline changes after organization key rotation`,
    explanation:
      'Your old unsent changes are preserved ONLY on this device. They have not been uploaded under the new organization encryption key. Review their contents and choose whether to reapply them against the newly synchronized workspace or discard them. Reapplication will create new auditable operations attributed to this currently signed-in device.',
    keep: 'Keep held for later',
    discard: {
      label: 'Discard held offline changes',
      question: (count) => `Discard all ${count} held offline edits permanently?`,
      done: 'Old offline edits discarded after your approval',
    },
    reapply: {
      label: 'Reapply reviewed offline changes',
      question: (count) =>
        `Reapply all ${count} inspected offline edits to the current organization?`,
      done: 'Reviewed edits queued under the current organization key',
    },
  },
  former: {
    title: (count) => `${changes(count)} from your earlier account`,
    explanation:
      'These were made on this device with your e-mail address. The account that made them is gone, probably since Wovent’s node was restored from an older backup.',
    keep: 'Keep for later',
    discard: {
      label: 'Discard',
      question: (count) => `Discard ${changes(count)} for good?`,
      done: 'Discarded',
    },
    reapply: {
      label: 'Send to the others',
      question: (count) => `Send ${changes(count)} to everybody in this organization?`,
      done: 'Your earlier changes are on their way to the others',
    },
  },
  unshared: {
    title: (count) => `${changes(count)} only on this device`,
    explanation:
      'The others read something else here. To have yours shared, ask the organization’s owner to make you an editor.',
    keep: 'Keep',
    discard: {
      label: 'Drop my changes',
      question: (count) => `Drop ${changes(count)} for good? Nobody else has a copy.`,
      done: 'Dropped. You now see what the others see',
    },
  },
};
