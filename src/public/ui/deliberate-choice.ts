// Lists whose choice acts at once and can't always be taken back, such as a document's approval. On
// Windows and Linux an arrow key or a letter changes a closed list, so whoever goes down to the third
// entry would send the two before it as well. On a list marked `data-deliberate` these keys only open it,
// and the choice is made there with Enter or a click. The stylesheet sees to it that Escape leaves it
// without one.

const MOVING_KEYS = new Set(['Home', 'End', 'PageUp', 'PageDown']);

const changesClosedList = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean =>
  !ctrlKey &&
  !altKey &&
  !metaKey &&
  (key.length === 1 || key.startsWith('Arrow') || MOVING_KEYS.has(key));

/**
 * Some browsers can't tell an open list from a closed one, and Safari lets no page open one. Their keys
 * stay as they are.
 */
const canOpen = CSS.supports('selector(:open)') && 'showPicker' in HTMLSelectElement.prototype;

export function guardDeliberateChoices(): void {
  addEventListener(
    'keydown',
    (event) => {
      const list = event.target;
      if (!(list instanceof HTMLSelectElement) || list.dataset.deliberate === undefined) return;
      if (!canOpen || list.matches(':open') || !changesClosedList(event)) return;
      event.preventDefault();
      list.showPicker();
    },
    true,
  );
}
