// How wide a grid's columns are: as wide as what they show, up to a limit for texts.

import { looksLikeNumber } from '../../../common/amounts.js';
import { COLS, ROWS } from '../spreadsheet-engine.js';

/** A text of this many characters fits into every column, and so does a number of this many. */
const SHORT_TEXT = 5;
const SHORT_NUMBER = 9;
/** The room that a text gets at most, in ems. On paper it is less, since a text may go on in a new line. */
const WIDEST_TEXT = 32;
/** On a phone, a text leaves room for the columns beside it. */
const WIDEST_SHARE = '60vw';
/** More characters than this never decide a width, and would take long to measure. */
const MEASURED_CHARACTERS = 200;
const MEASURED_PX = 100;

export function createColumnWidths(host: HTMLElement) {
  const canvas = document.createElement('canvas').getContext('2d');
  // Letters are measured, because those of some scripts are three times as wide as those of others.
  if (canvas) canvas.font = `${MEASURED_PX}px ${getComputedStyle(host).fontFamily}`;
  const texts = Array<string>(ROWS * COLS).fill('');
  /** What each cell needs: digits for a number, ems for a text, or 0 where every column will do. */
  const digits = new Float32Array(ROWS * COLS);
  const ems = new Float32Array(ROWS * COLS);
  let shown = '';

  function widthOf(text: string): number {
    const start = text.slice(0, MEASURED_CHARACTERS).replaceAll('\n', '↵');
    const width = (canvas?.measureText(start).width ?? 0) / MEASURED_PX;
    return Math.min(Math.ceil(width * 4) / 4, WIDEST_TEXT);
  }

  const most = (needs: Float32Array, column: number): number => {
    let largest = 0;
    for (let cell = column; cell < needs.length; cell += COLS) {
      largest = Math.max(largest, needs[cell] ?? 0);
    }
    return largest;
  };

  return {
    /** Notes what a cell shows; cells are numbered from 0, row by row. */
    note(cell: number, text: string): void {
      if (texts[cell] === text) return;
      texts[cell] = text;
      const isNumber = text.length > SHORT_TEXT && looksLikeNumber(text);
      digits[cell] = isNumber && text.length > SHORT_NUMBER ? text.length : 0;
      ems[cell] = isNumber || text.length <= SHORT_TEXT ? 0 : widthOf(text);
    },
    /** Gives the columns the widths that their cells need. */
    fit(): void {
      const widths = Array.from({ length: COLS }, (_, column) => {
        const [number, text] = [most(digits, column), most(ems, column)];
        if (number + text === 0) return 'var(--cell-width)';
        // A number that is cut off reads as another one, so it has no limit.
        const content = `max(${number}ch, min(${text}em, ${WIDEST_SHARE}))`;
        return `max(var(--cell-width), ${content} + 2 * var(--space-2) + 1px)`;
      });
      const columns = widths.join(' ');
      if (columns === shown) return;
      shown = columns;
      host.style.setProperty('--columns', columns);
      host.style.setProperty('--columns-width', `calc(${widths.join(' + ')})`);
    },
    get isFitted() {
      return shown !== '';
    },
  };
}
