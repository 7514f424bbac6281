// The dialog of one record: reading, printing and downloading it, and for its owner revising and
// sharing it.

import { type Member, readMembers } from '../../accounts/account-ui/answers.js';
import { fromBase64 } from '../../common/base64url.js';
import { type Infer, is, read } from '../../common/shapes.js';
import { messageOf } from '../../common/text.js';
import { mergeTexts } from '../../log/versions/merge-texts.js';
import { attempt, CLOSE_ACTION } from '../../ui/dialogs.js';
import { openPrintPreview } from '../../ui/document-print.js';
import { offerDownload } from '../../ui/downloads.js';
import type { Texts } from '../../ui/drafts.js';
import { byName } from '../../ui/listed-members.js';
import { html, type Markup } from '../../ui/markup.js';
import { statusOf } from '../../ui/node-calls.js';
import { mergeOpenEdit } from '../../ui/open-edit.js';
import { SAVED_EARLIER } from '../../workspace/last-writer.js';
import { PrivateAttachment } from '../record-rules.js';
import {
  contentField,
  onSave,
  openVaultDialog,
  STATUS_LINE,
  titleField,
  type VaultAccess,
  type VaultDialog,
  valueOf,
} from './vault-dialog.js';

const TITLE = 'Protected record';
const DOWNLOAD_KEPT_MS = 5000;

const OpenedRecord = is.object({
  classification: is.text(),
  owner: is.boolean,
  title: is.text(),
  content: is.text(),
  attachment: is.nullable(PrivateAttachment),
  version: is.integer(),
  sharedWithUserIds: is.optional(is.list(is.text())),
});
type OpenedRecord = Infer<typeof OpenedRecord>;

const readRecord = (answer: unknown): OpenedRecord =>
  read(OpenedRecord, answer, () => new Error('Request failed'));

const LABELS: Readonly<Record<string, string>> = { title: 'Title', content: 'Private content' };

const Changed = is.object({ version: is.integer() });

const textsOf = ({ title, content }: OpenedRecord): Texts => ({ title, content });

const nameOf = (userId: string, others: readonly Member[]): string =>
  others.find(({ id }) => id === userId)?.displayName ?? 'member';

function sharingGroup({ sharedWithUserIds = [] }: OpenedRecord, others: readonly Member[]): Markup {
  const candidates = others.filter(({ id }) => !sharedWithUserIds.includes(id)).toSorted(byName);
  const none = candidates.length === 0 && html`disabled`;
  // With somebody chosen from the start, whoever presses the button too soon shares with the wrong person, and
  // others take the record for shared.
  const first = none ? 'No further members' : 'Choose a member';
  const revokeButtons = sharedWithUserIds.map(
    (userId) =>
      html`<button type="button" class="small" data-icon="close" data-record-action="revoke" value="${userId}">Revoke ${nameOf(userId, others)}</button>`,
  );
  return html`<div class="section"><fieldset class="stack tight">
    <legend>Share only with approved individual members</legend>
    <div class="toolbar">
      <select name="recipient" data-passing aria-label="Private record recipient" ${none}>
        <option value="">${first}</option>
        ${candidates.map(({ id, displayName, role }) => html`<option value="${id}">${displayName} (${role})</option>`)}
      </select>
      <button type="button" data-icon="invite" data-record-action="grant" ${none}>Grant individual access</button>
    </div>
    ${revokeButtons.length > 0 && html`<div class="cluster">${revokeButtons}</div>`}
  </fieldset></div>`;
}

const attachmentLine = ({ filename, size }: PrivateAttachment): Markup => html`<div class="spread">
  <p data-icon="file"> ${filename} · ${Math.ceil(size / 1024)} KB</p>
  <button type="button" data-icon="download" data-record-action="download">Download individually authorized file</button>
</div>`;

function recordForm(record: OpenedRecord, others: readonly Member[]): Markup {
  const { title, content, attachment, owner, classification, version } = record;
  const readOnly = !owner || attachment !== null;
  return html`<form class="stack">
    ${titleField(title, readOnly)} ${contentField(content, readOnly)}
    ${attachment && attachmentLine(attachment)}
    <p class="muted">Classification: ${classification} · Version ${version} · Encrypted at rest${!readOnly && html`<br />Only the latest version is kept.`}</p>
    ${owner && sharingGroup(record, others)}
    <div class="actions">
      <button type="button" class="quiet" data-dialog-action="close">Close</button>
      <button type="button" class="quiet" data-icon="print" data-record-action="print">Print private record</button>
      ${!readOnly && html`<button class="primary">Save encrypted revision</button>`}
      ${STATUS_LINE}
    </div>
  </form>`;
}

function download(vault: VaultAccess, { base64, filename, mime }: PrivateAttachment): void {
  if (!vault.isCurrent())
    return vault.notify('Organization changed; download cancelled', 'failure');
  offerDownload({
    content: fromBase64(base64),
    name: filename,
    type: mime,
    keptMs: DOWNLOAD_KEPT_MS,
  });
}

function print(vault: VaultAccess, dialog: VaultDialog, record: OpenedRecord): void {
  if (!vault.isCurrent()) return vault.notify('Organization changed; print denied', 'failure');
  try {
    openPrintPreview({
      title: valueOf(dialog, 'title') || 'Private record',
      mime: 'text/plain',
      content: valueOf(dialog, 'content'),
      organization: vault.organizationName,
      revision: `Private version ${record.version}`,
      classification: `Individually authorized · ${record.classification}`,
      note: 'Printed and saved PDF copies are outside individual encryption, access revocation and future key rotation.',
    });
  } catch (error) {
    vault.notify(messageOf(error), 'failure');
  }
}

function wire(
  vault: VaultAccess,
  dialog: VaultDialog,
  opened: { readonly record: OpenedRecord; readonly others: readonly Member[] },
  path: string,
): void {
  const form = dialog.part('form', HTMLFormElement);
  let { record } = opened;
  const before = textsOf(record);
  const typed = (): Texts => ({
    title: valueOf(dialog, 'title'),
    content: valueOf(dialog, 'content'),
  });
  // The texts as the fields return them. They can differ from the record's, because fields change
  // line ends.
  const shown = typed();
  const isSaved = (): boolean => JSON.stringify(typed()) === JSON.stringify(shown);

  /** Whether the dialog closes after something was done, which the page then says. */
  let isDone = false;

  /** The name of whoever is chosen, and has no access yet; else empty. */
  function chosenName(): string {
    const choice = dialog.element.querySelector<HTMLSelectElement>('[name="recipient"]');
    const [chosen] = choice?.selectedOptions ?? [];
    return chosen?.value ? chosen.text : '';
  }

  /** Whether the node may have shared the record although its answer got lost. */
  let maybeShared = false;

  /** What it takes until whoever is chosen has access; empty if nobody is. */
  function notShared(): string {
    const name = chosenName();
    if (name === '') return '';
    return maybeShared
      ? `Open it again to see whether ${name} can read it`
      : `${name} can’t read it yet: open it again and press “Grant individual access”`;
  }

  async function change(
    ending: string,
    method: 'POST' | 'PUT',
    body: object,
    done: string,
  ): Promise<void> {
    await vault.request(`${path}${ending}`, method, body);
    isDone = true;
    dialog.close();
    vault.changed(done);
  }

  async function grant(): Promise<void> {
    const [userId, name] = [valueOf(dialog, 'recipient'), chosenName()];
    if (userId === '') throw new Error('Choose the member who may read this record');
    if (!isSaved()) throw new Error('Save your changes first; others would read the earlier text');
    const now = textsOf(readRecord(await vault.request(path)));
    if (JSON.stringify(now) !== JSON.stringify(before)) {
      throw new Error(
        'This record was changed on another device. Open it again to see what others would read',
      );
    }
    const done = `Individual access granted; record key rotated: ${name}`;
    await change('/grant', 'POST', { userId }, done).catch((error: unknown) => {
      maybeShared ||= statusOf(error) === 0;
      throw error;
    });
  }

  /** Takes effect at once, whatever is being typed, and leaves that as it is. */
  async function revoke(userId: string): Promise<void> {
    const answer = await vault.request(`${path}/revoke`, 'POST', { userId });
    if (isSaved()) dialog.close();
    else {
      const { version } = read(Changed, answer, () => new Error('Request failed'));
      const sharedWithUserIds = record.sharedWithUserIds?.filter((id) => id !== userId);
      record = { ...record, version, sharedWithUserIds };
      dialog.update(TITLE, recordForm(record, opened.others));
      dialog.part('[name="recipient"]', HTMLSelectElement).focus();
    }
    vault.changed(`Access revoked; record key rotated: ${nameOf(userId, opened.others)}`);
  }

  async function share({ dataset, value }: HTMLButtonElement): Promise<void> {
    await (dataset.recordAction === 'grant' ? grant() : revoke(value));
  }

  /**
   * What to store, or null while the member hasn't decided. They may have revised the record on another
   * device since it was opened here. Texts are compared and not versions, since sharing makes one too.
   */
  async function revision(): Promise<Texts | null> {
    let now: Texts = {};
    const changes = Object.fromEntries(
      Object.entries(typed()).filter(([name, text]) => text !== shown[name]),
    );
    const merged = await mergeOpenEdit(
      async () => {
        now = textsOf(readRecord(await vault.request(path)));
        return dialog.element.open ? { changes, before, now } : null;
      },
      {
        merge: (name, ...texts) => mergeTexts(name === 'content' ? 'body' : name, ...texts),
        labelOf: (name) => LABELS[name] ?? name,
        // Only the owner revises a record.
        writerOf: () => SAVED_EARLIER,
      },
    );
    return merged && { ...now, ...merged };
  }

  onSave(dialog, async () => {
    const revised = await revision();
    if (!revised) return false;
    const done = ['Private record updated and re-encrypted', notShared()].filter(Boolean);
    await change('', 'PUT', revised, done.join('. '));
    return true;
  });
  // A protected file has nothing to save, so choosing somebody and closing may look like all that it takes.
  dialog.element.addEventListener('close', () => {
    const remark = notShared();
    if (remark !== '' && !isDone && vault.isCurrent()) vault.notify(remark, 'failure');
  });
  form.addEventListener('click', ({ target }) => {
    const button =
      target instanceof Element && target.closest<HTMLButtonElement>('[data-record-action]');
    if (!button) return;
    const action = button.dataset.recordAction;
    if (action === 'print') print(vault, dialog, record);
    else if (action === 'download' && record.attachment) download(vault, record.attachment);
    else void attempt(button, dialog.say, () => share(button));
  });
}

export async function openRecord(vault: VaultAccess, id: string): Promise<void> {
  const dialog = openVaultDialog(
    TITLE,
    html`<progress aria-label="Loading"></progress>${STATUS_LINE}`,
  );
  const path = `${vault.recordsPath}/${id}`;
  try {
    const record = readRecord(await vault.request(path));
    const asksMembers = record.owner && vault.isCurrent();
    const members = asksMembers
      ? readMembers(await vault.request(`/api/orgs/${vault.organizationId}/members`))
      : [];
    if (!vault.isCurrent() || !dialog.element.open) return dialog.close();
    const others = members.filter((member) => member.id !== vault.userId);
    dialog.fill(TITLE, recordForm(record, others));
    wire(vault, dialog, { record, others }, path);
  } catch (error) {
    dialog.fill(TITLE, html`${STATUS_LINE}${CLOSE_ACTION}`);
    dialog.say(messageOf(error));
  }
  dialog.part('h2', HTMLElement).focus();
}
