// What stands above a sheet once a block of cells was imported or pasted, until the sheet's next change. The
// notice that confirms it fades, and a total over half of a bank's lines looks like any other.

import { textOf } from '../../common/text.js';
import { html, type Markup } from '../../ui/markup.js';
import type { Change } from '../../ui/page.js';
import { columnOf, placeOf, rowOf } from '../spreadsheet-engine/cells.js';
import { type Block, namesOf, type SheetTexts, widthOf } from './sheet-cells.js';

export interface BlockNote {
  /** What was written, for the beginning of a sentence. */
  readonly source: 'The import' | 'What you pasted';
  /** The filled cells that it replaced. */
  readonly replaced: readonly string[];
  /**
   * The filled cells around it, if it replaced others: the last lines of a longer file that was imported
   * before, or remarks that now stand beside lines to which they don't belong.
   */
  readonly around: readonly string[];
  /** Its losses and guesses, each after "; ". */
  readonly remarks: string;
}

/** Phones and tablets have no Ctrl key. */
const hasNoKeys = (): boolean => matchMedia('(pointer: coarse)').matches;

const wayBack = (): Markup =>
  hasNoKeys()
    ? html`<button type="button" class="small" data-sheet-action="takeBack">Bring back what stood there</button>`
    : html`Ctrl+Z brings back what stood there.`;

/** The filled cells around a block that begins at A1. */
function cellsAround(texts: SheetTexts, { rows }: Block): readonly string[] {
  const width = widthOf(rows);
  return Object.keys(texts).filter((address) => {
    const place = placeOf(address);
    const isAround =
      place !== undefined && (rowOf(place) > rows.length || columnOf(place) >= width);
    return isAround && texts[address] !== '';
  });
}

/** What there is to say about a block that is written over these texts, if anything. */
export function noteOn(
  texts: SheetTexts,
  block: Block,
  {
    changes,
    remarks,
    isImport,
  }: {
    readonly changes: readonly Change[];
    readonly remarks: string;
    readonly isImport: boolean;
  },
): BlockNote | undefined {
  const written = changes.map(({ patch }) => textOf(patch?.address));
  const replaced = isImport || hasNoKeys() ? written.filter((address) => texts[address]) : [];
  const around = isImport && replaced.length > 0 ? cellsAround(texts, block) : [];
  const source = isImport ? 'The import' : 'What you pasted';
  return replaced.length > 0 || remarks !== '' ? { source, replaced, around, remarks } : undefined;
}

export function noteMarkup({ source, replaced, around, remarks }: BlockNote): Markup {
  return html`<div class="sheet-note" role="status">
    ${replaced.length > 0 && html`<p>${source} wrote over ${namesOf(replaced)}. ${wayBack()}</p>`}
    ${around.length > 0 && html`<p>Beside or below it, ${namesOf(around)} still ${around.length > 1 ? 'hold' : 'holds'} what stood there before.</p>`}
    ${remarks !== '' && html`<p>Please check: ${remarks.slice(2)}.</p>`}
  </div>`;
}
