// A list of which a page shows the beginning, with the rest in a fold. The rest is drawn while that
// fold is open, so that a thousand records don't slow the page.

import { html, type Markup } from './markup.js';
import { createPieces, type Piece } from './render.js';

interface Item {
  readonly id: string;
}

interface LongList<Kind extends Item> {
  /** Tells the page's lists apart. */
  readonly key: string;
  readonly items: readonly Kind[];
  /**
   * How many items are shown before the fold. The fold never holds a single item, since it would
   * take up as much space itself. With 0, all of them are in the fold.
   */
  readonly most: number;
  /** What the fold's heading calls the others. */
  readonly others: string;
  readonly look: 'grid' | 'form-list' | 'rows';
  readonly draw: (item: Kind) => Markup;
}

export type DrawLongList = <Kind extends Item>(list: LongList<Kind>) => Markup;

interface Rest {
  readonly ids: readonly string[];
  readonly pieces: () => readonly Piece[];
}

const isFold = (target: unknown): target is HTMLDetailsElement =>
  target instanceof HTMLDetailsElement && target.dataset.rest !== undefined;

export function createLongLists() {
  const rests = new Map<string, Rest>();
  const shownIn = new WeakMap<Element, ReturnType<typeof createPieces>>();

  function fill(fold: HTMLDetailsElement): void {
    const rest = rests.get(fold.dataset.rest ?? '');
    const host = fold.querySelector('[data-keep]');
    if (!rest || !host) return;
    const show = shownIn.get(host) ?? createPieces(host);
    shownIn.set(host, show);
    show(fold.open ? rest.pieces() : []);
  }
  document.addEventListener('toggle', ({ target }) => isFold(target) && fill(target), true);

  const foldOf = (key: string) =>
    document.querySelector<HTMLDetailsElement>(`details[data-rest="${key}"]`);

  const draw: DrawLongList = ({ key, items, most, others, look, draw: drawItem }) => {
    const beginning = most > 0 && items.length === most + 1 ? items.length : most;
    const rest = items.slice(beginning);
    rests.set(key, {
      ids: rest.map(({ id }) => id),
      pieces: () => rest.map((item) => ({ key: item.id, markup: drawItem(item) })),
    });
    const shown = items.slice(0, beginning).map(drawItem);
    const [list, host] =
      look === 'rows'
        ? [html`<ul class="rows">${shown}</ul>`, html`<ul class="rows" data-keep></ul>`]
        : [html`<div class="${look}">${shown}</div>`, html`<div class="${look}" data-keep></div>`];
    return html`${list}${
      rest.length > 0 &&
      html`<details class="fold rest" data-rest="${key}">
        <summary>${rest.length}${most > 0 && ' more'} ${others}</summary>
        ${host}
      </details>`
    }`;
  };

  return {
    draw,

    /** Brings the open folds up to date, once the page has been drawn. */
    afterDraw(): void {
      for (const key of rests.keys()) {
        const fold = foldOf(key);
        if (fold?.open) fill(fold);
      }
    },

    /** Opens the fold that holds an item, if one does. */
    uncover(id: string): void {
      for (const [key, { ids }] of rests) {
        const fold = ids.includes(id) && foldOf(key);
        if (!fold) continue;
        fold.open = true;
        fill(fold);
      }
    },

    /** Lets go of another organization's records. */
    reset: () => rests.clear(),
  };
}
