// Where two people have changed the same line, only a person can say which one is right. Both versions are shown
// side by side.

import { awaitReading } from './buttons.js';
import { CLOSE_BUTTON, createDialog, type PageDialog, whenClosed } from './dialogs.js';
import { html, type Markup } from './markup.js';

export interface Version {
  /** Such as "your text" or "Ben Okri’s text". */
  readonly name: string;
  readonly text: string;
  /** What its button says, unless that is "Use your text". */
  readonly action?: string;
}

export interface VersionQuestion {
  /** What the texts belong to, such as "Packing list · Date". */
  readonly about: string;
  readonly versions: readonly [Version, Version];
  /** The place of the one that everybody sees now; missing where they see a part of each. */
  readonly present?: number;
  /** What the button says that leaves it undecided. */
  readonly later: string;
  /** Raised when somebody else has decided. */
  readonly decided?: AbortSignal;
}

/** The place of the chosen version, or the button that was pressed; null when the dialog was closed. */
export type Choice = 0 | 1 | 'later' | null;

/**
 * The lines in which two texts differ. The others are the same, whichever is chosen, and only hide in a long text
 * what the member has to compare.
 */
export function differences(texts: readonly [string, string]): readonly string[] {
  const [one = [], other = []] = texts.map((text) => text.split('\n'));
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && one[start] === other[start]) start += 1;
  let end = 0;
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end += 1;
  const changed = [one, other].map((lines) => lines.slice(start, lines.length - end));
  const [known, otherKnown] = changed.map((lines) => new Set(lines));
  const own = changed.map((lines, place) =>
    lines.filter((line) => !(place === 0 ? otherKnown : known)?.has(line)),
  );
  // Where lines have only changed their places, neither text has one of its own.
  const shown = own.some((lines) => lines.length > 0) ? own : changed;
  return shown.map((lines) => lines.join('\n'));
}

/** How much of what two long texts have in common shows beside that in which they differ. */
const CONTEXT = 150;

/** Two long paragraphs can differ in one figure at their end, which nobody would see before they have scrolled there. */
export function aroundDifference([one, other]: readonly [string, string]): readonly string[] {
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && one[start] === other[start]) start += 1;
  let end = 0;
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end += 1;
  const from = start > 2 * CONTEXT ? one.lastIndexOf(' ', start - CONTEXT) + 1 : 0;
  const gap = end > 2 * CONTEXT ? one.indexOf(' ', one.length - end + CONTEXT) : -1;
  const left = gap === -1 ? 0 : one.length - gap;
  return [one, other].map(
    (text) =>
      `${from > 0 ? '… ' : ''}${text.slice(from, text.length - left)}${left > 0 ? ' …' : ''}`,
  );
}

const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

function content({ about, versions, present, later }: VersionQuestion): Markup {
  const [one, other] = versions;
  const parts = differences([one.text, other.text]);
  const isPart = parts.some((text, place) => text !== versions[place]?.text);
  // A text that lacks a line of the other one isn't empty.
  const [text = '', otherText = ''] = parts;
  const shown = aroundDifference([text, otherText]).map(
    (each) => each || (isPart ? '(left out)' : '(empty)'),
  );
  return html`${CLOSE_BUTTON}
    <p class="muted">${about}</p>
    <fieldset class="versions">
      ${versions.map(
        ({ name, action = `Use ${name}` }, place) => html`<section>
          <h3>${capitalized(name)} ${place === present && html`<small>shown now</small>`}</h3>
          <div class="output" tabindex="0">${shown[place]}</div>
          <button type="button" class="primary" value="${place}">${action}</button>
        </section>`,
      )}
    </fieldset>
    ${isPart && html`<p class="muted">All other lines stay as they are.</p>`}
    <div class="actions">
      <button type="button" class="quiet" value="later">${later}</button>
    </div>`;
}

let made: PageDialog | undefined;
let answer: (choice: Choice) => void = () => undefined;

function versionsDialog(): PageDialog {
  if (made) return made;
  const dialog = createDialog('versionsDialog', { emptiesOnClose: true });
  dialog.element.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLButtonElement>('button[value]');
    if (!button || button.value === '') return;
    const { value } = button;
    answer(value === 'later' ? value : value === '0' ? 0 : 1);
    dialog.close();
  });
  whenClosed(dialog.element, () => answer(null));
  made = dialog;
  return dialog;
}

/** Asks which of two versions is right. */
export function chooseVersion(question: VersionQuestion): Promise<Choice> {
  const { element, fill, open, part } = versionsDialog();
  answer(null);
  fill('Which text is right?', content(question));
  open();
  awaitReading(element.querySelectorAll<HTMLButtonElement>('.versions button'));
  question.decided?.addEventListener('abort', () => {
    // Nothing moves, since the member may be about to press something.
    part('.versions', HTMLFieldSetElement).disabled = true;
    part('h2', HTMLElement).textContent = 'Decided by now';
    // Perhaps for the other text.
    element.querySelector('.versions small')?.remove();
    part('[value="later"]', HTMLButtonElement).textContent = 'Close';
  });
  return new Promise((resolve) => {
    answer = resolve;
  });
}
