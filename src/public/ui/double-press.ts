// Many people double-click every button. Where the first press changes a list, or opens or closes a dialog,
// another button may stand under the pointer by the second one, which was not meant for it. A press that
// follows the last one so closely counts only for what that one was on.

import { CONTROLS, READING_MS } from './buttons.js';

interface Press {
  readonly control: Element | null;
  /** What the control said and stood for. The page may use the same element for its next button. */
  readonly meaning: string;
  readonly x: number;
  readonly y: number;
  readonly time: number;
}

/** A click on a label reaches its tick box as a second one. In a text field a press does no harm. */
function controlOf(element: Element | null): Element | null {
  const control = element?.closest(CONTROLS) ?? null;
  if (!(control instanceof HTMLLabelElement)) return control;
  return control.control?.matches(CONTROLS) ? control.control : null;
}

function meaningOf(control: Element | null): string {
  if (!(control instanceof HTMLElement)) return '';
  const { icon: _, ...marks } = control.dataset;
  const value = control instanceof HTMLButtonElement && control.value;
  // Whoever double-clicks a menu wants it open.
  const isOpen = control.ariaExpanded ?? control.closest('summary')?.closest('details')?.open;
  return JSON.stringify([marks, value, control.textContent, control.ariaLabel, isOpen]);
}

/** How fast a double click is, the system knows from its member. A finger's taps it doesn't count. */
const isRepeated = ({ detail, pointerType, timeStamp }: PointerEvent, last: Press): boolean =>
  detail > 1 || (pointerType !== 'mouse' && timeStamp - last.time < READING_MS);

export function guardDoublePresses(): void {
  let last: Press | undefined;
  addEventListener(
    'click',
    (event) => {
      const { target, detail, clientX: x, clientY: y, timeStamp: time } = event;
      // The keyboard and scripts press what they mean.
      if (detail === 0 || !(target instanceof Element)) return;
      const control = controlOf(target);
      const meaning = meaningOf(control);
      const before = last && isRepeated(event, last) ? last : undefined;
      const isOther = before && (before.control !== control || before.meaning !== meaning);
      // Two buttons that stand side by side can be pressed as fast as anybody likes.
      const hasCome =
        isOther && control && controlOf(document.elementFromPoint(before.x, before.y)) === control;
      // A press that doesn't count holds up none after it.
      last = hasCome ? before : { control, meaning, x, y, time };
      if (!hasCome) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
}
