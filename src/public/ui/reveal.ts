// Brings the result of an action into view.

/** The selector of a record's card or row. */
export const shownAs = (id: string): string => `[data-key="${CSS.escape(id)}"]`;

/** Scrolls to the first of these that the page shows and gives it the focus; false without any. */
export function reveal(selectors: readonly string[]): boolean {
  const element = selectors
    .map((selector) => document.querySelector<HTMLElement>(`#view ${selector}`))
    .find(Boolean);
  if (!element) return false;
  element.focus({ preventScroll: true });
  glideTo(element, 'center');
  return true;
}

/** Scrolls smoothly, except for somebody who has asked for less motion. */
export function glideTo(element: Element, block: ScrollLogicalPosition): void {
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches;
  element.scrollIntoView({ block, behavior: isCalm ? 'instant' : 'smooth' });
}
