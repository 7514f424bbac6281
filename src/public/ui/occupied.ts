// What the member is busy with, for whatever happens on the page by itself.

export const isInMeeting = (): boolean => document.querySelector('.meeting-mark') !== null;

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
