// A request that was sent stays in its field, where it can be read and changed.

/**
 * Has the next request, or the answer to VESK's question, take the place of what a field shows, and not be
 * added to it. The result does the same for a member who is in the field already.
 *
 * @param isSettled whether what it shows needs no more writing
 */
export function selectSettled(field: HTMLTextAreaElement, isSettled: () => boolean): () => void {
  /** Whether the member has not done anything in the field since it was selected for them. */
  let isOffered = false;
  const isAllSelected = (): boolean =>
    field.selectionStart === 0 && field.selectionEnd === field.value.length;
  function select(): void {
    if (document.activeElement !== field || !isSettled()) return;
    field.select();
    isOffered = true;
  }
  // Whoever comes back from another window, where they may have copied something, goes on where they were.
  let hasLeft = true;
  field.addEventListener('blur', () => {
    hasLeft = document.activeElement !== field;
  });
  field.addEventListener('focus', () => {
    if (hasLeft) select();
  });
  // A click also places the caret. The first one only says that the member is about to write; whoever wants
  // to change something clicks once more.
  let isFirst = false;
  field.addEventListener('pointerdown', () => {
    isFirst = document.activeElement !== field || (isOffered && isAllSelected());
  });
  function selectAgain(): void {
    if (isFirst && field.selectionStart === field.selectionEnd) select();
    isOffered = false;
  }
  field.addEventListener('click', () => {
    // A click into a selection takes that away only after this event.
    if (isAllSelected()) setTimeout(selectAgain);
    else selectAgain();
  });
  return select;
}
