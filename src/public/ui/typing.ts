// What a member has typed in a dialog and not saved yet. Escape, the cross, Back and a reload ask before
// it is lost, and drafts (`drafts.ts`) bring it back after the page has ended without asking.

import { type DraftKeeper, type DraftPlace, openDraft, type Texts } from './drafts.js';

const QUESTION = 'Close without saving? What you have typed here would be lost.';

export type Typing = ReturnType<typeof watchTyping>;
export type Beginning = ReturnType<Typing['begin']>;

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** What is only locked while its form is being saved still counts as typed. */
const FIXED = '[readonly]:not([aria-busy])';

/**
 * A field marked `data-passing`, or without a name, only helps with the others, so that nobody misses what
 * it held. Passwords and files are never kept.
 */
const CONTROLS = 'input, textarea, select'
  .split(', ')
  .map(
    (name) =>
      `${name}:is([name], [id]):not([type="hidden"], [type="password"], [type="file"], ${FIXED}, [data-passing])`,
  )
  .join();

/**
 * Choices that a dialog makes from the start, and may make otherwise the next time it opens. Whoever leaves
 * one as it stands has chosen it too.
 */
const GIVEN_CHOICES = 'select[data-given]';

export const LONG_TEXT = `form textarea:not(${FIXED}, .one-line)`;

const isTick = (control: Control): control is HTMLInputElement =>
  control instanceof HTMLInputElement && control.type === 'checkbox';

/**
 * Browsers refuse a text that is too long only when its member has just typed or pasted it. One that comes
 * back from a draft would be sent, and then cut.
 */
export function refuseTooLong(control: Control): void {
  if (control instanceof HTMLSelectElement) return;
  const { maxLength, value } = control;
  if (maxLength < 0 || value.length <= maxLength) return;
  control.setCustomValidity(
    `Please shorten this text to ${maxLength} characters. It has ${value.length}.`,
  );
  control.addEventListener('input', () => control.setCustomValidity(''), { once: true });
}

/** How a dialog's fields are read, and written when a draft is put back. */
function fieldsIn(dialog: HTMLDialogElement) {
  const nameOf = ({ name, id }: Control): string => name || id;
  function controls(): readonly Control[] {
    const all = [...dialog.querySelectorAll<Control>(CONTROLS)];
    // By the one name of several boxes, a draft would tick all of them or none.
    const isAlone = (control: Control): boolean =>
      all.every((other) => other === control || nameOf(other) !== nameOf(control));
    return all.filter((control) => !isTick(control) || isAlone(control));
  }
  return {
    read: (): Texts =>
      Object.fromEntries(
        controls().map((control) => [
          nameOf(control),
          isTick(control) ? String(control.checked) : control.value,
        ]),
      ),
    write(texts: Texts): void {
      // Some fields fill others, or decide which there are. Those come first, and then the member's texts.
      for (const tellsOthers of [true, false]) {
        for (const control of controls()) {
          const text = texts[nameOf(control)];
          if (text === undefined) continue;
          if (isTick(control)) control.checked = text === 'true';
          else control.value = text;
          if (tellsOthers) {
            for (const kind of ['input', 'change']) {
              control.dispatchEvent(new Event(kind, { bubbles: true }));
            }
          } else refuseTooLong(control);
        }
      }
    },
  };
}

const typings = new WeakMap<Element, Typing>();

export function typingAround(element: Element): Typing | undefined {
  const dialog = element.closest('dialog');
  return dialog ? typings.get(dialog) : undefined;
}

/** Closes a dialog as Escape does: the member may keep what they typed in it. */
export function requestClose(dialog: HTMLDialogElement): void {
  const typing = typings.get(dialog);
  if (typing) typing.requestClose();
  else dialog.close();
}

function askBeforeUnload(event: Event): void {
  const dialogs = [...document.querySelectorAll('dialog[open]')];
  if (dialogs.some((dialog) => typings.get(dialog)?.wouldBeLost())) event.preventDefault();
}

/** Watches over a dialog's fields. Whoever fills them calls `begin` afterwards. */
export function watchTyping(dialog: HTMLDialogElement, fields = fieldsIn(dialog)) {
  let beginning: Texts = {};
  let stored: Texts = {};
  let draft: DraftKeeper | undefined;
  /** Fields also change without their member, for instance when a dialog is brought up to date. */
  let hasInput = false;
  /** The field to which the member returns in a dialog that the browser closes against their wish. */
  let returnsTo: HTMLElement | undefined;
  /** Drafts whose texts are on their way to the disk or the node. Nobody may find one of them. */
  const leaving = new Set<DraftKeeper | undefined>();
  /** Submissions that `saving` looks after, or has just looked after. */
  let lookedAfter = 0;

  const changes = (): Texts =>
    Object.fromEntries(
      Object.entries(fields.read()).filter(
        ([name, text]) => name in beginning && text !== beginning[name],
      ),
    );
  const hasLongText = (): boolean =>
    draft !== undefined || dialog.querySelector(LONG_TEXT) !== null;
  const isTyped = (): boolean => hasInput && hasLongText() && Object.keys(changes()).length > 0;
  /** Whether any of it is neither stored nor kept elsewhere. */
  const wouldBeLost = (): boolean =>
    isTyped() && Object.entries(changes()).some(([name, text]) => text !== stored[name]);

  function rest(): void {
    beginning = fields.read();
    hasInput = false;
  }

  function release(): void {
    if (!leaving.has(draft)) draft?.release();
  }

  /** Closes the dialog, and gives up what was typed. */
  function giveUp(): void {
    draft?.drop();
    rest();
    dialog.close();
  }

  function onInput(): void {
    hasInput = true;
    if (!draft) return;
    const changed = changes();
    const given = [...dialog.querySelectorAll<HTMLSelectElement>(GIVEN_CHOICES)];
    const typed =
      Object.keys(changed).length > 0
        ? { ...Object.fromEntries(given.map(({ name, value }) => [name, value])), ...changed }
        : changed;
    const before = Object.fromEntries(Object.keys(typed).map((name) => [name, stored[name] ?? '']));
    draft.keep({ typed, before });
  }
  for (const kind of ['input', 'change']) dialog.addEventListener(kind, onInput);
  // What was sent is emptied, which the browser does only after this event.
  dialog.addEventListener('reset', () => queueMicrotask(onInput));

  dialog.addEventListener('cancel', (event) => {
    // A file field reports in the same way that nobody chose a file.
    if (event.target !== dialog || !wouldBeLost()) return;
    event.preventDefault();
    if (confirm(QUESTION)) giveUp();
    // A browser lets a page hold a dialog open only once for each thing that the member does in it.
    else if (!event.cancelable) returnsTo = document.activeElement as HTMLElement;
  });
  dialog.addEventListener('close', (event) => {
    if (returnsTo) {
      // Nobody else may take it for closed, and empty it.
      event.stopImmediatePropagation();
      dialog.showModal();
      returnsTo.focus();
    } else if (!dialog.open) release();
    returnsTo = undefined;
  });

  const typing = {
    isTyped,
    wouldBeLost,
    giveUp,
    /**
     * What the fields hold now doesn't count as typed. With a place, what is typed from now on is kept as
     * a draft, and what its member had left there is put back into the fields.
     *
     * @param before what is stored for the fields now
     */
    begin(place?: DraftPlace, before: Texts = {}) {
      release();
      draft = place && openDraft(place);
      rest();
      stored = { ...before, ...draft?.found?.before };
      if (draft?.found) {
        fields.write(draft.found.typed);
        onInput();
      }
      return {
        /** What was stored for the fields when the typing began. */
        before: stored,
        /** The id for the new record that the dialog may make; a draft that comes back has kept its own. */
        recordId: draft?.recordId ?? crypto.randomUUID(),
      };
    },
    /** Others have changed what is stored, and the fields hold that now. */
    renewed(before: Texts): void {
      beginning = fields.read();
      stored = before;
    },
    /**
     * Runs what saves the typed text, which counts as typed and stays a draft until that has succeeded.
     * With `false` it has not.
     */
    async saving<Result>(action: () => Result | Promise<Result>): Promise<Result> {
      const own = draft;
      leaving.add(own);
      lookedAfter += 1;
      try {
        const result = await action();
        if (result !== false) {
          own?.drop();
          if (draft === own) rest();
        } else if (!dialog.open && draft === own) {
          // This page has the text in its memory. Should it end, the next one finds the draft.
          draft = undefined;
        }
        return result;
      } catch (error) {
        if (!dialog.open || draft !== own) own?.release();
        throw error;
      } finally {
        leaving.delete(own);
        // What is refused at once is over before the form's event has reached the dialog.
        setTimeout(() => {
          lookedAfter -= 1;
        });
      }
    },
    /**
     * A form was submitted. Unless `saving` looks after it, or it is kept as a draft until it is emptied, what
     * it holds no longer counts as typed.
     */
    submitted(): void {
      if (lookedAfter === 0 && !draft) rest();
    },
    /** Closes the dialog, unless the member wants to keep what they typed. */
    requestClose(): void {
      if (!wouldBeLost()) dialog.close();
      else if (confirm(QUESTION)) giveUp();
    },
  };
  typings.set(dialog, typing);
  // The same function counts once, however many dialogs there are.
  addEventListener('beforeunload', askBeforeUnload);
  return typing;
}
