// Lines that stand above every page, each until what it says is over.
//
//   const notices = createStandingNotices(toast);
//   notices.stand('held-edits', () => (count > 0 ? { text, action: { label, run } } : null));
//   notices.draw();                       // at every drawing of the page

import { messageOf } from '../common/text.js';
import { whileDisabled } from '../ui/buttons.js';
import { byId } from '../ui/elements.js';
import { html } from '../ui/markup.js';
import type { Page, Say, StandingNotice } from '../ui/page.js';
import { update } from '../ui/render.js';

interface StandingNotices {
  readonly stand: Page['stand'];
  /** Asks for every notice anew, and shows those that still hold. */
  draw(): void;
}

export function createStandingNotices(notify: Say): StandingNotices {
  const host = byId('standingNotices', HTMLElement);
  const readers = new Map<string, () => StandingNotice | null>();
  let shown: ReadonlyMap<string, StandingNotice> = new Map();

  function draw(): void {
    const notices = [...readers].flatMap(([key, read]) => {
      const notice = read();
      return notice ? [[key, notice] as const] : [];
    });
    if (notices.length === 0 && shown.size === 0) return;
    shown = new Map(notices);
    const hadFocus = host.contains(document.activeElement);
    update(
      host,
      html`${notices.map(
        ([
          key,
          { text, action, otherwise },
        ]) => html`<div class="panel caution urgent" data-key="${key}">
          <p>${text}</p>
          ${action && html`<button type="button" class="small" data-notice="${key}">${action.label}</button>`}
          ${otherwise && html`<button type="button" class="small quiet" data-notice="${key}" data-otherwise>${otherwise.label}</button>`}
        </div>`,
      )}`,
    );
    // The keyboard would otherwise start again at the top of the page.
    if (hadFocus && !host.contains(document.activeElement)) {
      byId('view', HTMLElement).focus({ preventScroll: true });
    }
  }

  host.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLButtonElement>('[data-notice]');
    if (!button) return;
    const { notice = '', otherwise } = button.dataset;
    const action = shown.get(notice)?.[otherwise === undefined ? 'action' : 'otherwise'];
    if (!action) return;
    whileDisabled(button, async () => action.run()).catch((error: unknown) =>
      notify(messageOf(error), 'failure'),
    );
  });

  return {
    stand(key, read) {
      readers.set(key, read);
    },
    draw,
  };
}
