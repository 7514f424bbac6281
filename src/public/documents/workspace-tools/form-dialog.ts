// The dialog in which one form is filled, saved and printed.

import { textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import { CLOSE_BUTTON, lineWriter, onSubmit } from '../../ui/dialogs.js';
import { openPrintPreview } from '../../ui/document-print.js';
import { html, type Markup } from '../../ui/markup.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { reveal } from '../../ui/reveal.js';
import { type FormField, type FormTemplate, validateForm } from '../form-catalog.js';
import { createMemberDialog } from '../member-dialog.js';
import type { WorkToolsOptions } from './options.js';

/** The texts of a form, by the names of the record's fields. */
type Entries = Readonly<Record<string, string>>;

interface OpenForm {
  readonly template: FormTemplate;
  readonly workspace: LocalWorkspace;
  /** An existing form's id, and what the dialog showed of it at opening. */
  readonly existing: { readonly id: string; readonly shown: Entries } | undefined;
}

const nameOf = ({ id }: FormField): string => `f_${id}`;

function controlOf(field: FormField): Markup {
  const { type, options } = field;
  const [name, required] = [nameOf(field), field.required && 'required'];
  if (type === 'textarea') return html`<textarea name="${name}" rows="3" ${required}></textarea>`;
  if (type === 'select') {
    const choices = options.map((option) => html`<option value="${option}">${option}</option>`);
    return html`<select name="${name}"><option value="">Select...</option>${choices}</select>`;
  }
  // Without a step, the browser takes only whole numbers.
  return html`<input name="${name}" type="${type}" ${type === 'number' && html`step="any"`} ${required} />`;
}

function fieldOf(field: FormField): Markup {
  const label = html`<span>${field.label}${field.required && ' *'}</span>`;
  return field.type === 'checkbox'
    ? html`<label class="check">${controlOf(field)}${label}</label>`
    : html`<label class="field">${label}${controlOf(field)}</label>`;
}

const formMarkup = ({ category, fields }: FormTemplate): Markup =>
  html`${CLOSE_BUTTON}
    <p class="muted">${category}</p>
    <form class="stack">
      <label class="field"><span>Record title</span><input name="title" maxlength="140" required autofocus /></label>
      <div class="field-columns">${fields.map(fieldOf)}</div>
      <div class="actions">
        <p class="message error" role="alert"></p>
        <button type="button" data-icon="print" data-form-action="print">Print form</button>
        <button class="primary">Save form</button>
      </div>
    </form>`;

export function createFormDialog(options: WorkToolsOptions) {
  const { workspace: activeWorkspace, notify } = options;
  const dialog = createMemberDialog('formDialog', options);
  const controls = () => [...dialog.element.querySelectorAll<HTMLInputElement>('[name]')];
  let current: OpenForm | undefined;

  const readEntries = (): Entries =>
    Object.fromEntries(
      controls().map(({ name, type, value, checked }) => {
        if (type === 'checkbox') return [name, String(checked)];
        return [name, name === 'title' ? value.trim() : value];
      }),
    );

  async function save({ template, existing }: OpenForm): Promise<void> {
    if (!dialog.isAtHome()) throw new Error('Organization changed; the form was not stored');
    const entries = readEntries();
    const values = Object.fromEntries(
      template.fields.map((field) => [field.id, entries[nameOf(field)]]),
    );
    const errors = validateForm(template, values);
    if (entries.title === '') errors.unshift('Record title is required');
    if (errors.length > 0) throw new Error(errors.join('; '));
    // Compares the fields with what the dialog showed at first. If they were compared with the
    // present record, an untouched field would undo a colleague's change.
    const changed = Object.entries(entries).filter(
      ([name, text]) => text !== existing?.shown[name],
    );
    const patch = {
      ...Object.fromEntries(changed),
      templateId: template.id,
      category: template.category,
    };
    const entityId = existing?.id ?? crypto.randomUUID();
    const saving = options.commit('form', entityId, patch);
    dialog.close();
    options.onUpdated();
    // The form is listed above the long catalog from which it was started.
    reveal([`[data-form-action="open"][data-id="${CSS.escape(entityId)}"]`]);
    if (await saving) notify('Form saved and queued for sync');
  }

  function openForm(template: FormTemplate | undefined, record?: MaterializedRecord): void {
    const workspace = activeWorkspace();
    if (!template || !workspace) return;
    dialog.show(template.title, formMarkup(template));
    for (const control of controls()) {
      const stored = textOf(record?.values[control.name]);
      if (control.type === 'checkbox') control.checked = stored === 'true';
      else control.value = control.name === 'title' ? stored || template.title : stored;
    }
    // Read back, because a control drops what it can't show, such as a choice that it doesn't offer.
    const existing = record && { id: record.id, shown: readEntries() };
    const form = { template, workspace, existing };
    current = form;
    const say = lineWriter(dialog.part('[role="alert"]', HTMLElement));
    onSubmit(dialog.part('form', HTMLFormElement), say, () => save(form));
  }

  function print(): void {
    if (!current) return;
    const { template, workspace, existing } = current;
    if (!dialog.isAtHome()) throw new Error('Organization changed; printing cancelled');
    const entries = readEntries();
    const lines = template.fields.map((field) => {
      const text = entries[nameOf(field)];
      const tick = text === 'true' ? 'Yes' : 'No';
      return `${field.label}: ${field.type === 'checkbox' ? tick : text || '[Blank]'}`;
    });
    openPrintPreview({
      title: entries.title || template.title,
      mime: 'text/plain',
      content: lines.join('\n\n'),
      organization: workspace.name,
      revision: existing ? 'Saved form — current editor view' : 'Blank/unsaved form',
      classification: 'Shared organization form · review before distribution',
      note: 'If this form includes personal details, secure printed copies appropriately.',
    });
  }

  return { openForm, print, reset: dialog.reset };
}
