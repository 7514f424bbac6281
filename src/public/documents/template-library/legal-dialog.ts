// The dialog in which an owner inspects one legal source, and takes it further from there.

import { messageOf } from '../../common/text.js';
import { onActions } from '../../ui/actions.js';
import { attempt, CLOSE_ACTION, lineWriter } from '../../ui/dialogs.js';
import { openPrintPreview } from '../../ui/document-print.js';
import { offerDownload } from '../../ui/downloads.js';
import { html, type Markup } from '../../ui/markup.js';
import { type LegalSource, type LegalSourceEntry, ORIGINAL_EXTENSIONS } from '../legal-source.js';
import { createMemberDialog } from '../member-dialog.js';
import type { LegalCatalog } from './legal-catalog.js';
import type { TemplateLibraryOptions } from './options.js';

const TITLE = 'KRT original legal source · owner review';

const statusLine = (text: string, isFailure = false): Markup =>
  html`<p class="message ${isFailure && 'error'}" role="status">${text}</p>`;
const shortDigest = ({ sha256 }: LegalSource): string => sha256.slice(0, 16);

function sourceMarkup(source: LegalSource): Markup {
  const { title, classification, originalOwner, body, mime } = source;
  const text =
    body ||
    'This is an original PDF/Word file. Its content is not parsed or given to AI; download the checksum-verified source to inspect it.';
  return html`${statusLine(`${title} · ${classification} · ${originalOwner} · SHA256 ${shortDigest(source)}…`)}
    <pre class="output" tabindex="0">${'\n'}${text}</pre>
    ${
      !body &&
      ORIGINAL_EXTENSIONS.has(mime) &&
      html`<div><button type="button" data-icon="download" data-source-action="download">Download checksum-verified original</button></div>`
    }
    <p class="panel caution">
      Historically sourced company material. Before copying to a shared document register, verify legal entity, jurisdiction, personal information and confidentiality. KRT general Document Control uses a shared organization key.
    </p>
    <div class="actions">
      <button type="button" data-source-action="save">Save controlled draft (owner-approved copy)</button>
      <button type="button" data-source-action="corra">Assign Corra source review</button>
      <button type="button" data-source-action="print">Print verified original</button>
      <button type="button" class="quiet" data-dialog-action="close">Close</button>
      <p class="message error" role="alert"></p>
    </div>`;
}

export function createLegalDialog(
  options: TemplateLibraryOptions,
  { isMakerAdmin, item, sourceBinary }: LegalCatalog,
  assignCorra: (source: LegalSourceEntry, description: string) => void,
) {
  const { workspace, notify, documentControl } = options;
  const dialog = createMemberDialog('legalSourceDialog', options);
  dialog.element.classList.add('wide');
  let shown: LegalSource | undefined;
  let openings = 0;

  /** Whether the member who opened the source may still use it. */
  const mayUse = (): boolean => dialog.isAtHome() && isMakerAdmin();

  async function previewLegal(entry: LegalSourceEntry): Promise<void> {
    const opening = ++openings;
    const isWanted = (): boolean => opening === openings && dialog.element.open;
    const showStatus = (text: string, isFailure = false): Markup =>
      html`${statusLine(text, isFailure)}${!isFailure && html`<progress aria-hidden="true"></progress>`}${CLOSE_ACTION}`;
    shown = undefined;
    dialog.show(
      TITLE,
      showStatus('Retrieving this document through KRT authenticated local access…'),
    );
    try {
      const source = await item(entry);
      if (!isWanted()) return;
      if (!mayUse() || source.orgId !== workspace()?.id || source.sha256 !== entry.sha256) {
        dialog.close();
        notify('Source or organization changed; cancelled', 'failure');
        return;
      }
      shown = source;
      dialog.update(TITLE, sourceMarkup(source));
    } catch (error) {
      if (isWanted()) dialog.update(TITLE, showStatus(messageOf(error), true));
    }
  }

  async function download(source: LegalSource): Promise<void> {
    const content = await sourceBinary(source);
    if (!mayUse()) throw new Error('KRT owner/admin required');
    offerDownload({ content, name: source.filename, type: source.mime });
  }

  async function save(source: LegalSource): Promise<void> {
    if (!mayUse()) throw new Error('KRT authorization changed');
    const question =
      'Copy this potentially confidential historical legal document into KRT shared-key Document Control? Owner review and classification are required. Do not use for personnel or privileged records.';
    if (!confirm(`${question}\n\nAll members can open “${source.title}” there.`)) return;
    const bytes = source.body ? null : await sourceBinary(source);
    if (!mayUse()) throw new Error('KRT authorization changed');
    const { name, version } = bytes
      ? await documentControl.saveBinaryTemplateSource(source, bytes)
      : await documentControl.saveTemplateSource(source);
    notify(`Controlled draft saved: ${name} v${version}`);
    dialog.close();
    options.setPage('documents');
  }

  function review(source: LegalSource): void {
    // The task names the source, and must not end up in another organization's log.
    if (!mayUse()) throw new Error('KRT authorization changed');
    assignCorra(source, 'Read-only original; do not treat as approved legal advice');
  }

  async function print(source: LegalSource): Promise<void> {
    if (!mayUse()) throw new Error('Company source print permission denied');
    const { title, body, mime, filename } = source;
    const bytes = body ? null : await sourceBinary(source);
    if (!mayUse()) throw new Error('Organization changed; print cancelled');
    openPrintPreview({
      title,
      mime: body ? 'text/plain' : mime,
      content: body,
      bytes,
      filename,
      organization: workspace()?.name,
      classification: 'KRT historical original · legal review required',
      revision: `SHA-256 ${shortDigest(source)}`,
      note: "Printed corporate originals are outside Wovent's protected access controls.",
    });
  }

  const onShown =
    (action: (source: LegalSource) => unknown) => (_: string, button: HTMLButtonElement) => {
      const say = lineWriter(dialog.part('[role="alert"]', HTMLElement));
      return attempt(button, say, () => shown && action(shown), notify);
    };

  onActions(dialog.element, 'data-source-action', notify, {
    download: onShown(download),
    save: onShown(save),
    corra: onShown(review),
    print: onShown(print),
  });

  return { previewLegal, reset: dialog.reset };
}
