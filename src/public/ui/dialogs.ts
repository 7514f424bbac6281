// Dialogs that are made when they are first needed, and what forms in dialogs have in common.

import { messageOf } from '../common/text.js';
import { whileDisabled } from './buttons.js';
import { type DraftPlace, placeOfDialog, type Texts } from './drafts.js';
import { html, type Markup } from './markup.js';
import type { Say } from './page.js';
import { elementOf, show, update } from './render.js';
import { LONG_TEXT, typingAround, watchTyping } from './typing.js';

export type PageDialog = ReturnType<typeof createDialog>;

/** The last line of a dialog that nothing else concludes. */
export const CLOSE_ACTION: Markup = html`<div class="actions">
  <button type="button" data-dialog-action="close">Close</button>
</div>`;

/** Stands in the corner beside the title; it comes first in the content. */
export const CLOSE_BUTTON: Markup = html`<button type="button" class="round dialog-close"
  data-dialog-action="close" data-icon="close" aria-label="Close"></button>`;

/** The browser reports a closing a moment later, when the dialog may have been opened again. */
export function whenClosed(dialog: HTMLDialogElement, listener: () => void): void {
  dialog.addEventListener('close', () => {
    if (!dialog.open) listener();
  });
}

/**
 * Makes an empty dialog. A button marked `data-dialog-action="close"` closes it. Where a longer text can
 * be typed, or a draft is kept, that asks first, like Escape.
 */
export function createDialog(
  id: string,
  options: {
    /**
     * Empties the dialog when it closes, so that the next member to sign in finds nothing in it.
     * For dialogs that are filled at every opening.
     */
    readonly emptiesOnClose?: boolean;
    /** Keeps no drafts, for texts that must never be stored in a browser. */
    readonly isProtected?: boolean;
  } = {},
) {
  const element = elementOf(
    html`<dialog class="dialog" id="${id}" aria-labelledby="${id}Title"></dialog>`,
  ) as HTMLDialogElement;
  document.body.append(element);
  const typing = watchTyping(element);
  element.addEventListener('click', ({ target }) => {
    const isElement = target instanceof Element;
    if (isElement && target.closest('[data-dialog-action="close"]')) typing.requestClose();
  });
  element.addEventListener('submit', typing.submitted);
  if (options.emptiesOnClose) whenClosed(element, () => element.replaceChildren());
  const titled = (title: string, content: Markup): Markup =>
    html`<h2 id="${id}Title" tabindex="-1">${title}</h2>${content}`;
  let isFilled = true;

  const takesLongText = (): boolean => element.querySelector(LONG_TEXT) !== null;
  const beginTyping = (title: string): void => {
    const keepsDraft = !options.isProtected && takesLongText();
    typing.begin(keepsDraft ? placeOfDialog(id, title) : undefined);
  };

  return {
    element,
    /** Gives it new content, with nothing typed and no listener left of the last. */
    fill(title: string, content: Markup): void {
      // A notice that shows in an open dialog says what has led to the new content.
      const notice = element.querySelector<HTMLElement>(':scope > :popover-open');
      show(element, titled(title, content));
      if (notice) element.prepend(notice);
      notice?.showPopover();
      isFilled = false;
      // Whoever fills a dialog may still set its fields.
      queueMicrotask(() => {
        if (!isFilled) beginTyping(title);
        isFilled = true;
      });
    },
    /**
     * Keeps what is typed from now on as a draft, and puts back what its member had left. Call it when the
     * fields are filled. `before` is what is stored for them now. Dialogs with a long text do this by
     * themselves, each under its title, so only one that makes a record, or whose title doesn't say what it is
     * about, needs a place of its own.
     */
    keepDraft(place: DraftPlace | undefined, before?: Texts) {
      isFilled = true;
      return typing.begin(place, before);
    },
    renewed: typing.renewed,
    /** Brings the content up to date in place, around whatever the member is doing in it. */
    update(title: string, content: Markup): void {
      const didTake = takesLongText();
      update(element, titled(title, content));
      if (!didTake && takesLongText()) beginTyping(title);
    },
    open(): void {
      if (!element.open) element.showModal();
    },
    close: (): void => element.close(),
    part<Kind extends Element>(selector: string, kind: new () => Kind): Kind {
      const part = element.querySelector(selector);
      if (part instanceof kind) return part;
      throw new Error(`The dialog "${id}" lacks its ${selector}`);
    },
  };
}

/**
 * Runs a pressed button's action with the button disabled meanwhile. What goes wrong stands in the
 * dialog's own line. With `notify` it also shows as a notice, for whoever has closed the dialog.
 */
export async function attempt(
  button: HTMLButtonElement,
  say: Say,
  action: () => unknown,
  notify?: Say,
): Promise<void> {
  await whileDisabled(button, async () => {
    say('');
    try {
      await action();
    } catch (error) {
      say(messageOf(error), 'failure');
      notify?.(messageOf(error), 'failure');
    }
  });
}

/**
 * Only a dialog closes over what is typed. Password managers pass over what nobody could have typed, so they
 * find the fields of a sign-in as they were.
 */
const WRITABLE = 'dialog :is(input, textarea):read-write:not([type="password"])';

/**
 * Runs what a submitted form does. Meanwhile nobody can write on in its fields: the dialog may close with the
 * answer, and what was written since would be lost. They keep the focus, and `typing.ts` still reads them.
 */
export async function whileSubmitted<Result>(
  form: HTMLFormElement,
  action: () => Promise<Result>,
): Promise<Result> {
  const fields = form.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>(WRITABLE);
  for (const field of fields) [field.readOnly, field.ariaBusy] = [true, 'true'];
  try {
    return await action();
  } finally {
    for (const field of fields) [field.readOnly, field.ariaBusy] = [false, null];
  }
}

/** Attempts an action whenever a form is submitted, with its submit button. */
export function onSubmit(form: HTMLFormElement, say: Say, action: () => Promise<unknown>): void {
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    const button = form.querySelector<HTMLButtonElement>('button:not([type="button"])');
    const typing = typingAround(form);
    if (!button) return;
    void attempt(button, say, () =>
      whileSubmitted(form, () => (typing ? typing.saving(action) : action())),
    );
  });
}

/** Scrolling to a line in a dialog's fixed footer would only lose the member's place. */
function isInView(line: Element): boolean {
  const { x, y, width, height } = line.getBoundingClientRect();
  return document.elementFromPoint(x + width / 2, y + height / 2) === line;
}

const isClosed = (line: Element): boolean =>
  !line.isConnected || line.closest('dialog')?.open === false;

type TellLate = (failure: string, line: Element) => void;

let tellLate: TellLate = () => undefined;

/** From now on, this tells what fails after its dialog was closed, and gets the line that nobody sees. */
export function tellLateFailures(tell: TellLate): void {
  tellLate = tell;
}

/** An `alert` holds nothing but failures. They are brought into view, however long the form. */
export const lineWriter =
  (line: Element): Say =>
  (message, outcome) => {
    const isFailure = outcome === 'failure' || line.role === 'alert';
    line.textContent = message;
    line.classList.toggle('error', isFailure);
    if (!isFailure || message === '') return;
    if (isClosed(line)) tellLate(message, line);
    else if (!isInView(line)) line.scrollIntoView({ block: 'nearest' });
  };
