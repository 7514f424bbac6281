// Whether the directory's 516 cards slow the rest of the workforce page. This module runs in a browser.

import { WORKFORCE_PACKS } from '../../public/packs/workforce-packs.js';
import type { Change } from '../../public/ui/page.js';
import { createPieces } from '../../public/ui/render.js';
import { stylesLoaded, useStyles } from '../../public/ui/styles.js';
import { makeAILivePanel } from '../../public/workforce/ai-live-panel.js';
import { makeAIWorkforce } from '../../public/workforce/ai-workforce.js';
import { appendChanges, newWorkspace } from '../../public/workspace/state.js';
import { median, nothing, type Row } from './row.js';

const EMPLOYEES = 10;
const RECEIPTS = 20;
const ROUNDS = 9;

const record = (entityType: Change['entityType'], patch: Record<string, string>): Change => ({
  entityType,
  entityId: crypto.randomUUID(),
  patch,
});

export async function* inPageRows(): AsyncGenerator<Row, null> {
  useStyles('../../public/app.css', import.meta.url);
  await stylesLoaded();
  document.body.replaceChildren();
  const workspace = newWorkspace({
    id: 'club',
    secret: '',
    name: 'Club',
    kind: 'team',
    created: 1,
    ops: [],
  });
  const staff = Array.from({ length: EMPLOYEES }, (_, place) =>
    record('ai-employee', { name: `Steward ${place}` }),
  );
  appendChanges(workspace, staff, 'device');
  const callbacks = {
    workspace: () => workspace,
    account: () => ({ user: null }),
    getRole: () => 'owner' as const,
    request: async () => ({}),
    commit: async () => true,
    commitAll: async () => true,
    commitBatch: async () => true,
    catchUp: async () => true,
    notify: nothing,
    setPage: draw,
    onUpdated: nothing,
  };
  const workforce = makeAIWorkforce({
    ...callbacks,
    refreshRole: async () => {},
    packs: WORKFORCE_PACKS,
  });
  const panel = makeAILivePanel({
    ...callbacks,
    onGrantsChanged: nothing,
    makeMeshUI: async () => ({ open: nothing, reset: nothing }),
  });
  const show = createPieces(document.body);

  function draw(): void {
    show([...workforce.render(workspace), ...panel.render(workspace)]);
    workforce.afterDraw();
    // Reading a size makes the browser lay the page out now.
    document.body.getBoundingClientRect();
  }

  function timeReceipts(group: string, cards: number): number {
    document.querySelector<HTMLElement>(`[data-ai-group="${group}"]`)?.click();
    if (document.querySelectorAll('.profile').length !== cards)
      throw new Error('Another group shows');
    const start = performance.now();
    for (let count = 0; count < RECEIPTS; count += 1) {
      appendChanges(
        workspace,
        [record('ai-worklog', { employeeName: 'Steward', response: 'Rinsed. '.repeat(60) })],
        'device',
      );
      draw();
    }
    return performance.now() - start;
  }

  draw();
  document.querySelector('#aiDirectory')?.setAttribute('open', '');
  const ratios = Array.from(
    { length: ROUNDS },
    () => timeReceipts('all', 516) / timeReceipts('leadership', 11),
  );
  yield {
    title: 'redraw the workforce page after a receipt: whole directory / one group',
    ratio: median(ratios),
    limit: 2,
  };
  return null;
}
