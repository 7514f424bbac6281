// The dialogs that create a text record and a file record.

import { toBase64 } from '../../common/base64url.js';
import { fieldsOf } from '../../common/fields.js';
import { attempt } from '../../ui/dialogs.js';
import { askUntilDone } from '../../ui/leaving.js';
import { html, type Markup } from '../../ui/markup.js';
import { statusOf } from '../../ui/node-calls.js';
import { allowedNameFor } from '../allowed-names.js';
import {
  ATTACHMENT_BYTES,
  ATTACHMENT_TYPES,
  attachmentTypeOf,
  CLASSIFICATIONS,
} from '../record-rules.js';
import { loadRecords } from './record-list.js';
import {
  contentField,
  onSave,
  openVaultDialog,
  STATUS_LINE,
  titleField,
  type VaultAccess,
  valueOf,
} from './vault-dialog.js';

const form = (
  fields: Markup,
  classificationLabel: string,
  submitLabel: string,
  afterStatus?: Markup,
): Markup => html`<form class="stack">
  ${titleField()} ${fields}
  <label class="field">
    <span>${classificationLabel}</span>
    <select name="classification" required>
      ${CLASSIFICATIONS.map((name) => html`<option value="${name}">${name}</option>`)}
    </select>
  </label>
  <p class="muted">A protected record can’t be deleted later.</p>
  <div class="actions">
    <button type="button" class="quiet" data-dialog-action="close">Cancel</button>
    <button class="primary">${submitLabel}</button>
    ${STATUS_LINE} ${afterStatus}
  </div>
</form>`;

interface NewRecord {
  readonly title: string;
  readonly content: string;
  readonly classification: string;
  readonly attachment?: Awaited<ReturnType<typeof attachmentOf>>;
}

/** Whether the member's newest record is this one. */
async function isCreated(vault: VaultAccess, made: NewRecord): Promise<boolean> {
  const { records } = await loadRecords(vault);
  const newest = records.find(({ owner }) => owner);
  if (newest?.classification !== made.classification) return false;
  const path = `${vault.recordsPath}/${newest.id}`;
  const { title, content, attachment } = fieldsOf(await vault.request(path));
  return (
    title === made.title.trim() &&
    content === made.content.trim() &&
    fieldsOf(attachment).base64 === made.attachment?.base64
  );
}

/**
 * Makes the function that creates a dialog's record. When the answer gets lost, the record may exist, and
 * nobody could delete a second one. So the next attempt looks for it first.
 */
function createOnce(vault: VaultAccess): (record: NewRecord) => Promise<void> {
  let isUnanswered = false;
  return async (record) => {
    if (isUnanswered && (await isCreated(vault, record))) return;
    try {
      await askUntilDone(vault.request(vault.recordsPath, 'POST', record));
    } catch (error) {
      isUnanswered ||= statusOf(error) === 0;
      throw error;
    }
  };
}

export function newRecord(vault: VaultAccess): void {
  const create = createOnce(vault);
  const dialog = openVaultDialog(
    'Create a protected record',
    form(contentField(), 'Data classification', 'Encrypt for my account'),
  );
  dialog.part('[name="title"]', HTMLTextAreaElement).focus();
  onSave(dialog, async () => {
    await create({
      title: valueOf(dialog, 'title'),
      content: valueOf(dialog, 'content'),
      classification: valueOf(dialog, 'classification'),
    });
    dialog.close();
    vault.changed('Protected record created; access is individual');
  });
}

const hasAllowedSize = (file: File | undefined): file is File =>
  file !== undefined && file.size >= ATTACHMENT_BYTES.min && file.size <= ATTACHMENT_BYTES.max;

const WRONG_SIZE = 'Select a supported file no larger than 2 MB';

async function attachmentOf(file: File | undefined, filename: string) {
  if (file && file.size > ATTACHMENT_BYTES.max) {
    throw new Error(
      `${WRONG_SIZE}. Scan it again at 150 dpi, or save its pages as separate files.`,
    );
  }
  if (!hasAllowedSize(file)) throw new Error(WRONG_SIZE);
  const type = attachmentTypeOf(filename);
  if (!type) throw new Error('Unsupported or unsafe file name');
  const base64 = toBase64(new Uint8Array(await file.arrayBuffer()));
  return { filename, mime: type.mime, base64 };
}

export function newProtectedFile(vault: VaultAccess): void {
  const create = createOnce(vault);
  const chooser = html`<label class="field">
    <span>Protected PDF, JPEG, PNG, Word or Excel file (maximum 2 MB)</span>
    <input type="file" required accept="${ATTACHMENT_TYPES.flatMap(({ endings }) => endings).join()}" />
  </label>`;
  const dialog = openVaultDialog(
    'New protected document',
    form(
      chooser,
      'Restricted classification',
      'Encrypt protected file',
      html`<button type="button" class="small" data-rename hidden></button>`,
    ),
  );
  const element = dialog.part('form', HTMLFormElement);
  const choice = dialog.part('[type="file"]', HTMLInputElement);
  const rename = dialog.part('[data-rename]', HTMLButtonElement);
  dialog.part('[name="title"]', HTMLTextAreaElement).focus();

  /** Offers to save the file under another name, or with "" no longer does. */
  function offer(name: string): void {
    rename.hidden = name === '';
    rename.value = name;
    rename.textContent = `Save it as “${name}”`;
  }

  async function save(file: File | undefined, filename: string): Promise<void> {
    const attachment = await attachmentOf(file, filename);
    if (!vault.isCurrent()) throw new Error('Organization changed; file upload cancelled');
    await create({
      title: valueOf(dialog, 'title'),
      classification: valueOf(dialog, 'classification'),
      content: 'Protected file, access restricted to named individuals',
      attachment,
    });
    dialog.close();
    vault.changed('Protected file encrypted with individual access control');
  }

  onSave(dialog, async () => {
    const file = choice.files?.[0];
    const name = file?.name ?? '';
    // Another name doesn't help a file whose size is refused.
    const isNameRefused = hasAllowedSize(file) && !attachmentTypeOf(name);
    offer(isNameRefused ? (allowedNameFor(name) ?? '') : '');
    await save(file, name);
  });
  rename.addEventListener('click', () => {
    if (!element.reportValidity()) return;
    void attempt(rename, dialog.say, () => save(choice.files?.[0], rename.value));
  });
  choice.addEventListener('change', () => {
    offer('');
    dialog.say('');
  });
}
