// What the member is busy with, for whatever happens on the page by itself.

/** How many buttons' actions are under way. */
let actions = 0;

export const isActing = (): boolean => actions > 0;

/** Runs what a pressed button does, however long that takes: choosing a file, an upload, an answer. */
export async function whileActing<Result>(action: () => Result | Promise<Result>): Promise<Result> {
  actions += 1;
  try {
    return await action();
  } finally {
    actions -= 1;
  }
}

let isOnlyCopy = false;

/** Whether this page has something that would be gone with it. */
export const holdsOnlyCopy = (): boolean => isOnlyCopy;

/**
 * Notes that something lasts only as long as this page, also while the member looks at other sections:
 * the device has no room for it, or it isn't meant to be stored.
 */
export function noteOnlyCopy(): void {
  isOnlyCopy = true;
}

/**
 * Whether the member has a dialog open. Another one that was long in coming stays closed then, since it would
 * take the keys from what they are typing.
 */
export const isInDialog = (): boolean => document.querySelector('dialog:modal') !== null;

export const isInMeeting = (): boolean => document.querySelector('.meeting-mark') !== null;

/** Whether VESK's dialog listens. It takes whatever it hears for a request. */
export const isDictating = (): boolean =>
  document.querySelector('[data-voice="listen"][aria-pressed="true"]') !== null;

/**
 * Whether the member is typing, has a dialog open or is in a meeting. If the page changed now, their next
 * key presses would go elsewhere, or they would lose sight of the others.
 */
export const isOccupied = (): boolean =>
  isInMeeting() ||
  document.querySelector('dialog[open]') !== null ||
  document.activeElement?.matches('input, select, textarea') === true;

/**
 * Whether a sign-out would take the member out of a meeting, or delete what they are writing: in a
 * dialog, or a text on the page that was not sent yet, such as a chat message. What they save meanwhile is
 * still kept on this device.
 */
export const hasUnfinished = (): boolean =>
  isInMeeting() ||
  document.querySelector('dialog:modal, #view textarea:not(:placeholder-shown)') !== null;
