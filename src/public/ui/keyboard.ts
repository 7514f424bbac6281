// What the Enter key does in a text box that holds a message.

export const hasKeyboard = (): boolean => matchMedia('(pointer: fine)').matches;

/** Enter sends and Shift+Enter breaks the line; a touch keyboard has only the one key, for breaks. */
export const isSendKey = ({ key, shiftKey, isComposing }: KeyboardEvent): boolean =>
  key === 'Enter' && !shiftKey && !isComposing && hasKeyboard();

export function submitOnEnter(field: HTMLTextAreaElement): void {
  field.addEventListener('keydown', (event) => {
    if (!isSendKey(event)) return;
    event.preventDefault();
    // The text stays in its box, so a key that is held down would send it again and again.
    if (!event.repeat) field.form?.requestSubmit();
  });
}
