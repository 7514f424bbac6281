// The dialog in which a member writes a template for the organization.

import { isWriter } from '../../common/roles.js';
import { cutText } from '../../common/text.js';
import { lineWriter, onSubmit } from '../../ui/dialogs.js';
import { html } from '../../ui/markup.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { roleIn } from '../../ui/roles.js';
import { createMemberDialog } from '../member-dialog.js';
import type { TemplateLibraryOptions } from './options.js';

const LONGEST_CATEGORY = 65;

const SHORTEST_TITLE = 3;
const SHORTEST_BODY = 10;

const FORM = html`<form class="stack">
  <div class="field-columns">
    <label class="field">
      <span>Template title</span>
      <input name="title" maxlength="130" required autofocus />
    </label>
    <label class="field">
      <span>Category</span>
      <input name="category" maxlength="${LONGEST_CATEGORY}" placeholder="Operations, Meetings, Corporate…" required />
    </label>
  </div>
  <label class="field">
    <span>Reusable content</span>
    <textarea name="body" rows="10" maxlength="60000" required></textarea>
  </label>
  <small class="muted">
    Shared with members of this organization only. Do not include restricted records. Nobody can change or
    delete it later.
  </small>
  <div class="actions">
    <p class="message error" role="alert"></p>
    <button type="button" class="quiet" data-dialog-action="close">Close</button>
    <button class="primary">Save organization template</button>
  </div>
</form>`;

export function createNewTemplateDialog(options: TemplateLibraryOptions) {
  const { account, notify } = options;
  const dialog = createMemberDialog('newTemplateDialog', options);

  async function save(
    workspace: LocalWorkspace,
    form: HTMLFormElement,
    recordId: string,
  ): Promise<boolean> {
    if (!dialog.isAtHome()) throw new Error('Organization changed');

    const trimmed = (name: string): string =>
      form.querySelector<HTMLInputElement>(`[name="${name}"]`)?.value.trim() ?? '';
    const patch = {
      title: trimmed('title'),
      category: cutText(trimmed('category'), LONGEST_CATEGORY),
      body: trimmed('body'),
      reviewState: 'draft',
      source: 'created-in-organization',
      scopeOrganizationId: workspace.id,
      createdAt: new Date().toISOString(),
    };
    if (patch.title.length < SHORTEST_TITLE || patch.body.length < SHORTEST_BODY) {
      throw new Error(
        `Template title and substantive content required. A title has at least ${SHORTEST_TITLE} characters, and the content ${SHORTEST_BODY}.`,
      );
    }
    const saving = options.commit('template', recordId, patch);
    dialog.close();
    options.setPage('templates');
    const isSaved = await saving;
    // Its state stays "draft", since no page reviews templates.
    if (isSaved) notify('Organization template saved for review. Everybody can use it before that');
    return isSaved;
  }

  function createCustom(): void {
    const workspace = options.workspace();
    if (!workspace) return;
    if (!isWriter(roleIn(account(), workspace))) {
      throw new Error('Organization edit permission required to create templates');
    }
    dialog.show('New organization template', FORM);
    const { recordId } = dialog.keepDraft({
      userId: account().user?.id ?? '',
      organizationId: workspace.id,
      about: 'template/new',
    });
    const form = dialog.part('form', HTMLFormElement);
    onSubmit(form, lineWriter(dialog.part('[role="alert"]', HTMLElement)), () =>
      save(workspace, form, recordId),
    );
  }

  return { createCustom, reset: dialog.reset };
}
