// The Documents page: the organization's controlled documents and their revisions. The page
// encrypts and decrypts every file itself; the node's store sees only ciphertext and metadata.

import { messageOf } from '../common/text.js';
import { onActions } from '../ui/actions.js';
import { whileDisabled } from '../ui/buttons.js';
import { pickFile } from '../ui/file-picker.js';
import { createLongLists } from '../ui/long-list.js';
import { html, type Markup } from '../ui/markup.js';
import { useStyles } from '../ui/styles.js';
import {
  controlledDocumentMime,
  declaredTypeOf,
  validateJSONDocument,
} from './controlled-document-mime.js';
import { createEntryActions } from './document-control/entry-actions.js';
import type { DocumentControlOptions } from './document-control/options.js';
import { documentsMarkup, type PageChoices } from './document-control/page-markup.js';
import { nameToKeep } from './document-control/photo-names.js';
import { createRegister } from './document-control/register.js';
import { createSavers } from './document-control/savers.js';
import { createTransfers } from './document-control/transfers.js';
import { createUploadReports } from './document-control/upload-reports.js';
import { LARGEST_DOCUMENT } from './document-entry.js';

useStyles('./document-control.css', import.meta.url);

const EXTENSIONS = '.pdf,.docx,.xlsx,.json,.png,.jpg,.jpeg';
const NO_CHOICES: Readonly<PageChoices> = {
  search: '',
  allVersions: false,
  activity: '',
  classification: 'general',
};

export type DocumentControl = ReturnType<typeof makeDocumentControl>;

export function makeDocumentControl(options: DocumentControlOptions) {
  const { workspace, notify, onUpdated } = options;
  const choices: PageChoices = { ...NO_CHOICES };
  const reports = createUploadReports(onUpdated);
  const register = createRegister(options);
  const transfers = createTransfers(options, register, () => choices.activity);
  const entries = createEntryActions(options, register, transfers);
  const lists = createLongLists();

  const isProtected = (): boolean => choices.classification === 'protected';

  async function upload(): Promise<void> {
    if (isProtected()) {
      notify(
        'Protected documents must be entered in Protected Records with explicitly authorized recipients, not the shared file library.',
        'failure',
      );
      options.setPage('protected');
      return;
    }
    // The device's dialog can stay open for long; the file belongs where it was asked for.
    const session = register.session();
    const beginReport = reports.prepare();
    const file = await pickFile(EXTENSIONS);
    if (!file) return;
    beginReport(file);
    try {
      if (isProtected()) {
        throw new Error(
          'Select Protected Records for confidential, youth, medical, payroll and legal records',
        );
      }
      const mime = controlledDocumentMime(file.name, declaredTypeOf(file));
      if (file.size === 0) throw new Error('This file is empty');
      // One byte too many is enough to refuse a file, however large it is.
      const bytes = new Uint8Array(await file.slice(0, LARGEST_DOCUMENT + 1).arrayBuffer());
      validateJSONDocument(file.name, mime, bytes);
      const { name, version } = await transfers.sendEncrypted(
        { name: nameToKeep(file.name), mime, bytes },
        session,
      );
      // Another supplier's "invoice.pdf" would otherwise seem to have taken the place of the first one.
      reports.arrived(
        file,
        version === 1
          ? ''
          : `${name} is revision ${version} of the document with that name. If it is another document, rename the file and upload it again.`,
      );
      notify(`${name} saved as revision ${version}`);
    } catch (error) {
      reports.failed(file, messageOf(error));
      throw error;
    }
  }

  onActions(document, 'data-document-action', notify, {
    upload,
    refresh: register.refresh,
    download: (id, button) => whileDisabled(button, () => entries.open(id)),
    print: (id, button) => whileDisabled(button, () => entries.printControlled(id)),
    corra: entries.assignCorraToDocument,
    remove: (id, button) => whileDisabled(button, () => entries.remove(id)),
  });

  document.addEventListener('input', ({ target }) => {
    if (!(target instanceof HTMLInputElement)) return;
    if (target.id === 'documentSearch') choices.search = target.value;
    else if (target.id === 'documentVersions') choices.allVersions = target.checked;
    else return;
    onUpdated();
  });

  document.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement)) return;
    if (target.id === 'documentActivity') {
      choices.activity = target.value;
      onUpdated();
    } else if (target.id === 'documentClassification') {
      choices.classification = target.value;
      onUpdated();
    } else if (target.dataset.lifecycleOf) void entries.review(target.dataset.lifecycleOf, target);
  });

  return {
    ...createSavers(options, transfers),
    refresh: register.refresh,
    /** Each synchronization draws the page, so a page that stays open follows the others. */
    afterDraw(): void {
      lists.afterDraw();
      void register.catchUp();
    },
    summary(): Markup {
      const active = workspace();
      if (!active) return html``;
      const isReviewer = entries.isReviewer();
      const reported = reports.all();
      return documentsMarkup(
        { workspace: active, ...register.state(), isReviewer, reports: reported, ...choices },
        lists.draw,
      );
    },
    reset(): void {
      // A search from another organization, or by the last member, would make this register look empty.
      Object.assign(choices, NO_CHOICES);
      reports.reset();
      lists.reset();
      register.reset();
    },
  };
}
