// The one dialog element in which a module shows all its dialogs. Each opening is an object of its
// own that belongs to one organization. Once it has been closed or replaced it draws nothing more, so
// a late answer can neither fill nor close a later dialog, and its failure becomes a notice.

import { type Fields, fieldsOf } from '../../common/fields.js';
import { whileDisabled } from '../../ui/buttons.js';
import {
  CLOSE_BUTTON,
  createDialog,
  lineWriter,
  type PageDialog,
  whileSubmitted,
} from '../../ui/dialogs.js';
import type { Texts } from '../../ui/drafts.js';
import { html, type Markup } from '../../ui/markup.js';
import { withPlace } from '../../ui/node-calls.js';
import type { AccountApi, Commit, LocalWorkspace, Say } from '../../ui/page.js';
import { rememberMember } from '../../ui/same-member.js';
import type { Beginning } from '../../ui/typing.js';
import { typingAround } from '../../ui/typing.js';

export type Answer = Fields;

export interface FrameCallbacks {
  readonly workspace: () => LocalWorkspace | null;
  readonly account: () => Pick<AccountApi, 'user'>;
  readonly request: AccountApi['request'];
  readonly commit: Commit;
  readonly notify: Say;
}

/** How a thrown failure is told. */
export interface Wording {
  readonly prefix?: string;
  /** How much of the failure's own text is kept. */
  readonly cut?: number;
  /** Only in the message line, without a notice, for as long as the dialog shows. */
  readonly quiet?: boolean;
}

export interface OpenDialog {
  readonly organization: LocalWorkspace;
  /** Whether the member who opened it is still at work in its organization. */
  isAtHome(): boolean;
  /** Throws unless it is. */
  requireAtHome(): void;
  isShown(): boolean;
  /** Replaces the content, and with it every listener and a notice that shows above it. */
  show(content: Markup): void;
  part: PageDialog['part'];
  /**
   * Keeps what is typed in the shown form for its member, should the page end. `before` is what is stored
   * for its fields now.
   */
  keepDraft(about: string, before?: Texts): Beginning;
  close(): void;
  /** Writes the message line; once the dialog is gone, a notice. */
  say(message: string): void;
  /** A notice that also stays in the message line. */
  refuse(message: string): void;
  /** GET, or with a body POST, below the AI routes of the dialog's organization. */
  call(path: string, body?: object): Promise<Answer>;
  /** Throws when another organization has become the active one. */
  commit: Commit;
  /** Shows a waiting line until `draw` shows something; its failure takes the content's place. */
  load(waiting: string, wording: Wording, draw: () => Promise<void>): Promise<void>;
  /**
   * Serves the form, with its button disabled meanwhile. What was typed counts as saved afterwards, unless
   * the action has failed, said something in the message line, or answered with `false`.
   */
  onSubmit(action: (form: FormData) => unknown, wording?: Wording): void;
  /** Serves the buttons marked `data-press="name"`. The action gets the nearest `data-id`. */
  onPress(name: string, action: (id: string) => unknown, wording?: Wording): void;
}

const worded = (error: unknown, { prefix = '', cut = Infinity }: Wording): string =>
  prefix + withPlace(error, cut);

export function createDialogFrame(id: string, callbacks: FrameCallbacks) {
  const { workspace, request, commit, notify } = callbacks;
  let made: PageDialog | undefined;
  let current: OpenDialog | undefined;

  /** Begins a dialog for the active organization; it opens with its first `show` or `load`. */
  function shell(title: string): OpenDialog {
    const organization = workspace();
    if (!organization) throw new Error('Select an organization');
    made ??= createDialog(id);
    const frame = made;
    const { element } = frame;
    element.classList.add('workforce-dialog');
    let hasOpened = false;
    let refusals = 0;

    const isAtHome = rememberMember(callbacks);
    const isShown = (): boolean => current === dialog && (element.open || !hasOpened);

    function show(content: Markup): void {
      if (!isShown()) return;
      frame.fill(title, html`${CLOSE_BUTTON}${content}`);
      frame.open();
      if (!hasOpened) element.scrollTop = 0;
      hasOpened = true;
      const first = element.querySelector<HTMLElement>('[autofocus]');
      if (first) first.focus();
      else element.querySelector('h2')?.focus({ preventScroll: true });
    }

    /** False when there is no line to write to. */
    function write(message: string): boolean {
      if (message !== '') refusals += 1;
      const line = isShown() && element.querySelector('[data-message]');
      if (!line) return false;
      lineWriter(line)(message);
      return true;
    }

    function say(message: string): void {
      if (!write(message)) notify(message, 'failure');
    }

    function refuse(message: string): void {
      write(message);
      notify(message, 'failure');
    }

    const run = (button: HTMLButtonElement, action: () => unknown, wording: Wording): void =>
      void whileDisabled(button, async () => {
        write('');
        try {
          await action();
        } catch (error) {
          (wording.quiet ? say : refuse)(worded(error, wording));
        }
      });

    const dialog: OpenDialog = {
      organization,
      isAtHome,
      requireAtHome() {
        if (!isAtHome()) throw new Error('Organization changed; nothing was saved');
      },
      isShown,
      show,
      say,
      refuse,
      part: (selector, kind) => frame.part(selector, kind),
      keepDraft(about, before) {
        const userId = callbacks.account().user?.id ?? '';
        return frame.keepDraft({ userId, organizationId: organization.id, about }, before);
      },
      close() {
        if (isShown()) frame.close();
      },
      call: async (path, body) =>
        fieldsOf(
          await request(`/api/ai/orgs/${organization.id}/${path}`, body ? 'POST' : 'GET', body),
        ),
      commit(...change) {
        dialog.requireAtHome();
        return commit(...change);
      },
      async load(waiting, wording, draw) {
        if (!isShown()) return;
        // When it loads again, what it shows stays until the answer is there.
        if (!hasOpened) {
          show(
            html`<p class="muted" role="status">${waiting}</p><progress aria-hidden="true"></progress>`,
          );
        }
        try {
          await draw();
        } catch (error) {
          const message = worded(error, wording);
          if (isShown()) show(html`<p class="message error" role="alert">${message}</p>`);
          else notify(message, 'failure');
        }
      },
      onSubmit(action, wording = {}) {
        if (!isShown()) return;
        const form = frame.part('form', HTMLFormElement);
        const button = frame.part('form button:not([type="button"])', HTMLButtonElement);
        form.addEventListener('submit', (event) => {
          event.preventDefault();
          const data = new FormData(form);
          async function save(): Promise<unknown> {
            const before = refusals;
            const result = await action(data);
            return refusals === before && result;
          }
          run(
            button,
            () => whileSubmitted(form, async () => typingAround(form)?.saving(save)),
            wording,
          );
        });
      },
      onPress(name, action, wording = {}) {
        if (!isShown()) return;
        for (const button of element.querySelectorAll<HTMLButtonElement>(
          `[data-press="${name}"]`,
        )) {
          const row = button.closest<HTMLElement>('[data-id]');
          button.addEventListener('click', () =>
            run(button, () => action(row?.dataset.id ?? ''), wording),
          );
        }
      },
    };
    current = dialog;
    return dialog;
  }

  /** Takes away whatever was shown, also from the document. */
  function discard(): void {
    made?.close();
    made?.element.remove();
    made = undefined;
    current = undefined;
  }

  return { shell, discard };
}
