// A member's spreadsheets page on a small stand-in for the browser, with their device's own store and synchronization.

import { createObservedWrites } from '../../../public/app/callbacks/observed-writes.js';
import type { PageModules } from '../../../public/app/modules.js';
import { createSheetsPage } from '../../../public/documents/sheets/sheets-page.js';
import { markupText } from '../../../public/ui/markup.js';
import type { AccountApi, Page } from '../../../public/ui/page.js';
import { type Membership, membershipOf, type Window } from './page-device.js';
import { onPage, PageDocument, type PageElement } from './page-document.js';

export type SheetPage = ReturnType<typeof openSheetPage>;

export function openSheetPage(window: Window, membership: Membership) {
  const { store, sync, workspace } = window;
  const document = new PageDocument();
  const account = {
    user: { id: membership.userId },
    organizations: [membershipOf(membership)],
  } as unknown as AccountApi;
  const page: Pick<Page, 'account' | 'workspace' | 'append'> = {
    account: () => account,
    workspace,
    append(record, changes) {
      const saved = store.append(record, [changes].flat());
      void sync.syncNow();
      return saved;
    },
  };
  const modules = { load: () => Promise.reject(new Error('Nobody gives advice')) };
  const writes = createObservedWrites(page as Page, modules as unknown as PageModules);

  return onPage(document, () => {
    const sheets = createSheetsPage({
      account: page.account,
      workspace,
      commit: writes.sheetCommit,
      commitBatch: writes.sheetBatch,
      catchUp: sync.catchUp,
      notify: () => undefined,
      setPage: () => undefined,
      onUpdated: draw,
    });
    function draw(): void {
      const markup = sheets.render(workspace());
      // What is around the grid changes too, but nobody looks at it.
      if (!document.getElementById('sheetEditor')) document.body.innerHTML = markupText(markup);
      sheets.afterDraw();
    }
    window.onDraw = draw;
    draw();
    const cells = new Map(
      document
        .querySelectorAll('input')
        .map((input) => [input.attributes.get('aria-label') ?? '', input]),
    );
    return {
      document,
      cell(address: string): PageElement {
        const cell = cells.get(address);
        if (!cell) throw new Error(`The grid has no ${address}`);
        return cell;
      },
    };
  });
}
