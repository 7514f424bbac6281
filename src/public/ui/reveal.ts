// Brings the result of an action into view.

/** The selector of a record's card or row. */
export const shownAs = (id: string): string => `[data-key="${CSS.escape(id)}"]`;

function unfold(element: Element): void {
  for (
    let fold = element.closest('details');
    fold;
    fold = fold.parentElement?.closest('details') ?? null
  ) {
    fold.open = true;
  }
}

/** Whether all of it shows between the header and the navigation, which lie over the page. */
function isInView(element: Element): boolean {
  const { scrollPaddingTop, scrollPaddingBottom } = getComputedStyle(document.documentElement);
  const { top, bottom } = element.getBoundingClientRect();
  return (
    top >= Number.parseFloat(scrollPaddingTop) &&
    bottom <= innerHeight - Number.parseFloat(scrollPaddingBottom)
  );
}

/**
 * Gives the focus to the first of these elements that the page has. Opens the folds around it, and
 * scrolls to it unless it is in view. Returns false when the page has none of them.
 */
export function reveal(selectors: readonly string[]): boolean {
  const element = selectors
    .map((selector) => document.querySelector<HTMLElement>(`#view ${selector}`))
    .find(Boolean);
  if (!element) return false;
  unfold(element);
  element.focus({ preventScroll: true });
  if (isInView(element)) return true;
  // An element that is taller than half the window is aligned with its beginning, which would
  // otherwise be out of sight.
  glideTo(element, element.offsetHeight > innerHeight / 2 ? 'start' : 'center');
  return true;
}

/** Scrolls smoothly, except for somebody who has asked for less motion. */
export function glideTo(element: Element, block: ScrollLogicalPosition): void {
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches;
  element.scrollIntoView({ block, behavior: isCalm ? 'instant' : 'smooth' });
}
