// The print preview: shows one document before the member prints it on their own device. Nothing
// is sent or stored, and nothing prints before the member confirms the device's own dialog.

import { lineWriter } from './dialogs.js';
import {
  CELL_LENGTH,
  type NormalizedPrintDocument,
  normalizePrintDocument,
  type PrintDocument,
  type PrintMode,
} from './document-print/document.js';
import { paperMarkup } from './document-print/paper.js';
import { offerDownload } from './downloads.js';
import { html, type Markup } from './markup.js';
import type { Say } from './page.js';
import { elementOf } from './render.js';
import { useStyles } from './styles.js';

export { printableTextMarkup } from './document-print/paper.js';
export { CELL_LENGTH, normalizePrintDocument, type PrintDocument };

useStyles('./document-print.css', import.meta.url);

interface Preview {
  readonly dialog: HTMLDialogElement;
  readonly sheet: HTMLElement | null;
  /** The address of the document's file for as long as the preview is open. */
  readonly url: string | null;
}

const DOWNLOAD_URL_MS = 30_000;

const REVIEW = {
  heading: 'Print preview',
  explanation:
    'Review the document before using the device’s system Print dialog. Nothing prints automatically.',
  print: 'Print',
};
const TEXTS: Readonly<Record<PrintMode, typeof REVIEW>> = {
  text: REVIEW,
  table: REVIEW,
  image: REVIEW,
  pdf: {
    heading: 'Print preview',
    explanation:
      "PDF preview: use the document viewer's Print control. The download button preserves the original if this device cannot print embedded PDF files.",
    print: 'Print PDF',
  },
  office: {
    heading: 'Open original to print',
    explanation:
      'Word and Excel originals retain their layout when printed from their native application. Download, open, and choose File > Print.',
    print: 'Download to print',
  },
};

let current: Preview | null = null;

function download({ bytes, mime, filename }: NormalizedPrintDocument): void {
  if (!bytes) throw new Error('Original bytes unavailable for download');
  offerDownload({ content: bytes, name: filename, type: mime, keptMs: DOWNLOAD_URL_MS });
}

function previewArea(source: NormalizedPrintDocument, url: string | null): Markup {
  const { mode, title } = source;
  if (mode === 'image') return html`<img src="${url}" alt="${title}" />`;
  if (mode === 'pdf') return html`<iframe src="${url}" title="Print preview of ${title}"></iframe>`;
  if (mode === 'office') {
    return html`<p>
      The original Office file will not be converted, modified or reflowed by Wovent.
    </p>`;
  }
  return html`<article class="paper">${paperMarkup(source)}</article>`;
}

function dialogMarkup(source: NormalizedPrintDocument, url: string | null): Markup {
  const { mode, title, bytes } = source;
  const { heading, explanation, print } = TEXTS[mode];
  return html`<dialog class="dialog print-preview" data-mode="${mode}" aria-label="Print preview — ${title}">
    <h2 tabindex="-1" autofocus>${heading}</h2>
    <p class="muted">${explanation}</p>
    <p class="panel caution">
      Printing and saved PDF copies are outside Wovent encryption and access revocation. Check the
      printer and keep confidential material secure.
    </p>
    <div class="print-preview-area" ${mode !== 'pdf' && html`tabindex="0"`}>${previewArea(source, url)}</div>
    <div class="actions">
      <p class="message" role="status"></p>
      <button type="button" class="primary" data-print>${print}</button>
      ${bytes && mode !== 'office' && html`<button type="button" data-download>Download original</button>`}
      <button type="button" class="quiet" data-close>Close</button>
    </div>
  </dialog>`;
}

/**
 * What the device prints. It is placed outside the dialog, because browsers print a dialog's
 * content only as far as the first page.
 */
function sheetMarkup(source: NormalizedPrintDocument, url: string | null): Markup | null {
  const { mode, title } = source;
  if (mode === 'pdf' || mode === 'office') return null;
  return html`<article class="paper" id="woventPrintSheet">
    ${
      mode === 'image'
        ? html`<header><h1>${title}</h1></header><img src="${url}" alt="" />`
        : paperMarkup(source)
    }
  </article>`;
}

/** Asks the embedded viewer to print; some devices offer none, or one that can't be asked. */
function printFrame(dialog: HTMLDialogElement, say: Say): void {
  try {
    const viewer = dialog.querySelector('iframe')?.contentWindow;
    if (!viewer) throw new Error('No viewer');
    viewer.focus();
    viewer.print();
    say(
      "PDF print dialog requested. If none appeared, use the PDF viewer's Print menu or Download original.",
    );
  } catch {
    say(
      "This device cannot print the embedded PDF directly. Use the viewer's Print control or download the original.",
      'failure',
    );
  }
}

/** Shows a document for printing, in place of any that is shown now. */
export function openPrintPreview(source: PrintDocument) {
  const checked = normalizePrintDocument(source);
  if (typeof document === 'undefined') {
    throw new Error('Print preview requires a graphical device');
  }
  closePrintPreview();

  const { mode, title, mime, bytes } = checked;
  const hasUrl = bytes && (mode === 'image' || mode === 'pdf' || mode === 'office');
  const url = hasUrl ? URL.createObjectURL(new Blob([bytes], { type: mime })) : null;
  const dialog = elementOf(dialogMarkup(checked, url)) as HTMLDialogElement;
  const sheetContent = sheetMarkup(checked, url);
  const sheet = sheetContent && elementOf(sheetContent);
  const preview: Preview = { dialog, sheet, url };

  const say: Say = (message, outcome) => {
    const status = dialog.querySelector('.actions [role="status"]');
    if (status) lineWriter(status)(message, outcome);
  };
  const print = () => {
    if (mode === 'pdf') printFrame(dialog, say);
    else if (mode === 'office') {
      download(checked);
      say('Open the downloaded file in Word or Excel, then choose File > Print.');
    } else {
      say('Opening device print dialog…');
      window.print();
      if (mode !== 'image') {
        say('Print dialog requested; printing is only completed if you confirm it.');
      }
    }
  };
  const close = () => {
    // A replaced preview's dialog reports its closing only after the next one is shown.
    if (current === preview) closePrintPreview();
  };
  dialog.querySelector('[data-print]')?.addEventListener('click', () => {
    if (current === preview) print();
  });
  dialog.querySelector('[data-download]')?.addEventListener('click', () => download(checked));
  dialog.querySelector('[data-close]')?.addEventListener('click', close);
  dialog.addEventListener('close', close);

  current = preview;
  document.body.append(...(sheet ? [sheet, dialog] : [dialog]));
  document.body.toggleAttribute('data-preview', sheet !== null);
  dialog.showModal();
  return { mode, title };
}

/** Closes the open preview, if there is one, and lets go of its file. */
export function closePrintPreview(): void {
  if (!current) return;
  const { dialog, sheet, url } = current;
  current = null;
  dialog.close();
  dialog.remove();
  sheet?.remove();
  document.body.removeAttribute('data-preview');
  if (url) URL.revokeObjectURL(url);
}
