// The buttons of a page or dialog that is redrawn, served by one listener.

import { messageOf } from '../common/text.js';
import { whileActing } from './occupied.js';
import type { Say } from './page.js';

/** Gets the `data-id` of its button, or of the row around it. */
export type Action = (id: string, button: HTMLButtonElement) => unknown;

/**
 * Runs the action that a pressed button names in its `marker` attribute, and tells `say` what goes
 * wrong with it: `<button data-sheet-action="rename">`.
 */
export function onActions(
  root: Document | HTMLElement,
  marker: `data-${string}`,
  say: Say,
  actions: Readonly<Record<string, Action>>,
): void {
  async function run({ target }: Event): Promise<void> {
    const button = target instanceof Element && target.closest(`button[${marker}]`);
    if (!(button instanceof HTMLButtonElement)) return;
    const id = button.closest<HTMLElement>('[data-id]')?.dataset.id ?? '';
    await whileActing(() => actions[button.getAttribute(marker) ?? '']?.(id, button));
  }
  root.addEventListener('click', (event) => {
    run(event).catch((error: unknown) => say(messageOf(error), 'failure'));
  });
}
