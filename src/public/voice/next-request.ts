// A request that was sent stays in its field, where it can be read and changed.

/**
 * Has the next request, or the answer to VESK's question, take the place of what a field shows, and not be
 * added to it. The result does the same for a member who is in the field already.
 *
 * @param isSettled whether what it shows needs no more writing
 */
export function selectSettled(field: HTMLTextAreaElement, isSettled: () => boolean): () => void {
  function select(): void {
    if (document.activeElement === field && isSettled()) field.select();
  }
  // Whoever comes back from another window, where they may have copied something, goes on where they were.
  let hasLeft = true;
  field.addEventListener('blur', () => {
    hasLeft = document.activeElement !== field;
  });
  field.addEventListener('focus', () => {
    if (hasLeft) select();
  });
  // The click that gives the field its focus also places the caret.
  let isEntering = false;
  field.addEventListener('pointerdown', () => {
    isEntering = document.activeElement !== field;
  });
  field.addEventListener('click', () => {
    if (isEntering && field.selectionStart === field.selectionEnd) select();
  });
  return select;
}
