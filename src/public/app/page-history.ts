// Makes every page that the member opens a step of the window's history, so that Back leads to the page
// before and not out of Wovent. With a dialog open, Back closes that, like Escape.

import { fieldsOf } from '../common/fields.js';
import { is } from '../common/shapes.js';
import { requestClose } from '../ui/typing.js';

interface Step {
  readonly page: string;
  /** Counts the steps, so that the page knows how far somebody has gone back. */
  readonly step: number;
}

const isStep = is.object({ page: is.text(), step: is.integer() });

const openDialog = (): HTMLDialogElement | undefined =>
  [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1);

/**
 * Makes the function that is told which page is shown.
 *
 * @param show shows the page to which the member has gone back
 */
export function createPageHistory(
  current: string,
  show: (page: string) => void,
): (page: string) => void {
  // After a reload the steps before this one are still there.
  let shown: Step = { page: current, step: Number(fieldsOf(history.state).step) || 0 };
  history.replaceState(shown, '');
  /** How far each step was scrolled when the member went on from it. */
  const places: number[] = [];
  /** The dialog that keeps the member on their page. */
  let kept: HTMLDialogElement | undefined;

  addEventListener('popstate', ({ state }) => {
    if (!isStep(state)) {
      // An address with another fragment, such as an invitation's link, is a step by itself.
      shown = { ...shown, step: shown.step + 1 };
      history.replaceState(shown, '');
      return;
    }
    kept ??= openDialog();
    if (!kept) {
      shown = state;
      show(state.page);
      // Firefox scrolls back by itself, but before this page is there.
      const top = places[state.step];
      if (top !== undefined) scrollTo({ top, behavior: 'instant' });
    } else if (state.step !== shown.step) {
      // Firefox goes nowhere while it is still telling the page where it has gone.
      const steps = shown.step - state.step;
      setTimeout(() => history.go(steps));
    } else {
      // Only now, since a question would hold up the way back to this step.
      const dialog = kept;
      kept = undefined;
      requestClose(dialog);
    }
  });

  return (page) => {
    if (page === shown.page) return;
    places.length = shown.step;
    places.push(scrollY);
    shown = { page, step: shown.step + 1 };
    history.pushState(shown, '');
  };
}
