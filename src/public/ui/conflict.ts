// Where somebody else has saved another text while a member was typing: their text is shown to copy
// from, and the member's takes its place only when they say so.

import { awaitReading } from './buttons.js';
import type { Texts } from './drafts.js';
import { html, type Markup } from './markup.js';
import { mayReachNode } from './node-calls.js';
import { pause } from './pause.js';
import { show } from './render.js';

/** What somebody else has saved in a field that the member has changed too. */
export interface OthersText {
  readonly label: string;
  readonly text: string;
  /** "Mara Lind saved it", once that is known. */
  readonly saved?: Promise<string>;
}

export interface ConflictQuestion {
  /**
   * Whether the member's texts may take the place of these. Unless the member has just agreed to
   * replace these very texts, it shows them and asks.
   */
  mayReplace(texts: readonly OthersText[]): boolean;
  /** Takes the question away, for another record. */
  clear(): void;
}

const theirs = ({ label, text }: OthersText): Markup => html`<div class="stack tight">
  <p><b>${label}</b>, as <span data-saved>it is saved now</span>:</p>
  <div class="output" tabindex="0">${text || '(empty)'}</div>
</div>`;

const question = (title: string, texts: readonly OthersText[]): Markup => html`<section
  class="panel caution urgent stack"
>
  <h3 tabindex="-1">${title}</h3>
  <p>Your text is not saved yet. Copy what should stay from the text below into yours, then save yours in its place.</p>
  ${texts.map(theirs)}
  <div class="cluster"><button type="button">Save mine instead</button></div>
</section>`;

/** Asks in an element of the form, which is submitted again when the member agrees. */
export function createConflictQuestion(host: HTMLElement): ConflictQuestion {
  let asked = '';
  let agreed = '';

  function clear(): void {
    asked = '';
    agreed = '';
    host.hidden = true;
    host.replaceChildren();
  }

  function ask(texts: readonly OthersText[]): void {
    const title = host.hidden ? 'This was changed while you were writing' : 'It was changed again';
    host.hidden = false;
    show(host, question(title, texts));
    const lines = host.querySelectorAll('[data-saved]');
    for (const [index, { saved }] of texts.entries()) {
      const line = lines[index];
      if (line && saved) void saved.then((words) => line.replaceChildren(words));
    }
    const button = host.querySelector('button');
    button?.addEventListener('click', () => {
      agreed = asked;
      host.closest('form')?.requestSubmit();
    });
    if (button) awaitReading([button]);
  }

  return {
    clear,
    mayReplace(texts) {
      if (texts.length === 0) {
        clear();
        return true;
      }
      const key = JSON.stringify(texts.map(({ label, text }) => [label, text]));
      const hasAgreed = agreed === key;
      agreed = '';
      if (hasAgreed) return true;
      // A second press on "Save" is no answer: the question stays as it stands.
      if (key !== asked) ask(texts);
      asked = key;
      host.querySelector('h3')?.focus();
      host.scrollIntoView({ block: 'nearest' });
      return false;
    },
  };
}

/** The names of the changed fields in which something else is stored than when the typing began. */
export const contestedFields = (
  changes: Texts,
  { before, now }: { readonly before: Texts; readonly now: Texts },
): readonly string[] =>
  Object.keys(changes).filter((name) => now[name] !== before[name] && now[name] !== changes[name]);

/** Nobody waits longer to save. The later change then counts, as for all that is written offline. */
const LONGEST_WAIT_MS = 1000;

/**
 * Waits for what others have saved up to now: a moment ago, or while this computer slept. Call it before
 * a text is compared with what is stored.
 */
export async function hearOfOthers(catchUp: () => Promise<boolean>): Promise<void> {
  if (mayReachNode()) await Promise.race([catchUp(), pause(LONGEST_WAIT_MS)]);
}
