// Saved records and the editor's drafts on paper, through the print preview.

import { messageOf } from '../../common/text.js';
import { type EntityType, getRecord } from '../../log/core.js';
import { openPrintPreview } from '../../ui/document-print.js';
import type { Page } from '../../ui/page.js';
import { creditsIn } from '../../workforce/credit.js';
import { printableItemText } from './printable-text.js';

type PreviewedDocument = Omit<Parameters<typeof openPrintPreview>[0], 'mime' | 'organization'>;

/** Opens a preview of a text; a failure shows its message. */
export function previewText(page: Page, document: PreviewedDocument): void {
  try {
    openPrintPreview({
      ...document,
      mime: 'text/plain',
      organization: page.workspace()?.name,
    });
  } catch (error) {
    page.toast(messageOf(error), 'failure');
  }
}

export function printItemRecord(page: Page, type: EntityType, id: string): void {
  const workspace = page.workspace();
  if (!workspace || !page.account().user) {
    page.toast('Sign in to your organization before printing', 'failure');
    return;
  }
  const record = getRecord(workspace.ops, type, id);
  if (!record) {
    page.toast('Document no longer exists', 'failure');
    return;
  }
  previewText(page, {
    title: creditsIn(workspace).titleOf(record) || 'Untitled document',
    content: printableItemText(record.values, type),
    revision: 'Saved Wovent workspace record',
    classification: 'Organization shared document',
    note: 'Review the paper copy for confidential information; approval status is not an electronic signature.',
  });
}

export function printDraft(
  page: Page,
  type: EntityType,
  title: string,
  values: Readonly<Record<string, unknown>>,
): void {
  previewText(page, {
    title,
    content: printableItemText(values, type),
    revision: 'Draft preview (including unsaved changes)',
    classification: 'Organization draft',
  });
}
