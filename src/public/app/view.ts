// The page's main view. It changes what it shows in place, while the member may be using it.

import { CONTROLS } from '../ui/buttons.js';
import { createPieces, type Piece } from '../ui/render.js';

/** How far a pointer may drift during a press that is still meant as a click. */
const DRIFT_PIXELS = 6;

/**
 * The member presses "Open", a colleague's edit moves that card, the member lets go: the browser
 * then clicks the view's background or, after a tap, another card. The click goes to the control
 * that was pressed instead.
 */
function keepClicksOnTarget(view: HTMLElement): void {
  let press: { readonly control: HTMLElement; readonly x: number; readonly y: number } | undefined;
  addEventListener(
    'pointerdown',
    ({ target, clientX: x, clientY: y }) => {
      const control = target instanceof Element && target.closest<HTMLElement>(CONTROLS);
      press = control && view.contains(control) ? { control, x, y } : undefined;
    },
    true,
  );
  addEventListener(
    'click',
    (event) => {
      // A click by the keyboard or by a script has no press.
      if (!press || event.detail === 0) return;
      const { control, x, y } = press;
      press = undefined;
      const isOnTarget = event.target instanceof Node && control.contains(event.target);
      const hasLeft = Math.hypot(event.clientX - x, event.clientY - y) > DRIFT_PIXELS;
      if (isOnTarget || hasLeft) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (control.isConnected) control.click();
    },
    true,
  );
}

/** Makes the function that draws the view. When the scope changes, everything is made anew. */
export function createView(view: HTMLElement): (pieces: readonly Piece[], scope: string) => void {
  const draw = createPieces(view);
  keepClicksOnTarget(view);
  return (pieces, scope) => {
    const hadFocus = view.contains(document.activeElement);
    draw(pieces, scope);
    // When the focused element has gone, the keyboard would otherwise start again at the top of the
    // page.
    if (hadFocus && !view.contains(document.activeElement)) view.focus({ preventScroll: true });
  };
}
