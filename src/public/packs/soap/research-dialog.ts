// What the recipe calculator and the scent planner share: who may use them, their frame, and how
// they read a text area of lines.

import { isFernwickWorkspace } from '../../common/feature-organizations.js';
import { isWriter, type Role } from '../../common/roles.js';
import { createDialog } from '../../ui/dialogs.js';
import { html, type Markup } from '../../ui/markup.js';
import type { AccountApi, LocalWorkspace, Say } from '../../ui/page.js';
import { rememberMember } from '../../ui/same-member.js';
import { useStyles } from '../../ui/styles.js';

useStyles('./research-dialog.css', import.meta.url);

export interface ResearchContext {
  readonly workspace: () => LocalWorkspace | null;
  readonly account: () => Pick<AccountApi, 'user'>;
  readonly getRole: () => Role | '';
  readonly notify: Say;
}

interface ResearchForm {
  readonly id: string;
  readonly notAllowed: string;
  readonly title: string;
  readonly closeLabel: string;
  readonly caution: string;
  readonly fields: Markup;
  readonly buttons: Markup;
}

/** Null, after a notice, for anybody but the soap client's writers. Closing leaves nothing behind. */
export function openResearchDialog(context: ResearchContext, content: ResearchForm) {
  const { workspace, getRole, notify } = context;
  const organization = workspace();
  if (!organization || !isFernwickWorkspace(organization) || !isWriter(getRole())) {
    notify(content.notAllowed, 'failure');
    return null;
  }
  // A second press while the module was loading.
  if (document.getElementById(content.id)) return null;

  const dialog = createDialog(content.id);
  dialog.element.classList.add('wide', 'research-dialog');
  dialog.element.addEventListener('close', () => dialog.element.remove());
  dialog.fill(
    content.title,
    html`<button type="button" class="round dialog-close" data-dialog-action="close"
        data-icon="close" aria-label="${content.closeLabel}"></button>
      <p class="panel caution">${content.caution}</p>
      <form class="stack">
        ${content.fields}
        <pre class="output" tabindex="0" role="status" aria-live="polite"></pre>
        <div class="actions">${content.buttons}</div>
      </form>`,
  );
  dialog.open();
  const isSameMember = rememberMember(context);
  const form = dialog.part('form', HTMLFormElement);
  const output = dialog.part('.output', HTMLElement);
  // Somebody may weigh out alkali by what stands there, and print it beside other oils.
  form.addEventListener('input', () => {
    if (!output.classList.contains('error')) output.textContent = '';
  });

  return {
    form,
    part: dialog.part,
    close: dialog.close,
    organizationId: organization.id,
    isAtHome: (): boolean => isSameMember() && isFernwickWorkspace(workspace()),

    onSubmit(action: (data: FormData) => void): void {
      form.addEventListener('submit', (event) => {
        event.preventDefault();
        action(new FormData(form));
      });
    },

    /** A record is shown as indented JSON; a text tells why there is none. */
    showResult(result: string | object): void {
      const isFailure = typeof result === 'string';
      output.textContent = isFailure ? result : JSON.stringify(result, null, 2);
      output.classList.toggle('error', isFailure);
      // It scrolls, so the keyboard has to be able to reach it.
      output.tabIndex = 0;
      output.scrollTop = 0;
      dialog.element.scrollTop = dialog.element.scrollHeight;
    },
  };
}

/** The trimmed parts between the bars of each line. Empty lines are dropped before numbering. */
export const readLines = (
  text: string,
  partCounts: readonly number[],
  fault: (lineNumber: number) => string,
): string[][] =>
  text
    .split(/\r?\n/)
    .filter((line) => line.trim() !== '')
    .map((line, index) => {
      const parts = line.split('|').map((part) => part.trim());
      if (!partCounts.includes(parts.length)) throw new Error(fault(index + 1));
      return parts;
    });

export const linesField = (
  label: string,
  name: string,
  { rows, value = '', hint = '' }: { rows: number; value?: string; hint?: string },
): Markup =>
  html`<label class="field">
    <span>${label}</span>
    <textarea name="${name}" rows="${rows}" required spellcheck="false" placeholder="${hint}">${value}</textarea>
  </label>`;
