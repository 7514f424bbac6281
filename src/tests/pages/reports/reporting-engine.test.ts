import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { test } from 'node:test';
import { newOperation, type WorkspaceOperation } from '../../../public/log/core.js';
import { reportValues } from '../../../public/reports/report-record.js';
import { composeReport, localMinutes } from '../../../public/reports/reporting-engine.js';
import { requireShareable } from '../../../public/workspace/sync/relay-client.js';
import { nodesOwn } from '../../support/authorship.js';
import { launchBrowser } from '../support/browser.js';

const ORIGIN = 'http://wovent.test';

test('a page composes the same characters as the node, whatever its language and zone', async () => {
  const ops: WorkspaceOperation[] = [];
  const dates = ['2026-03-02', '2026-3-2', 'Äpril', 'april', 'zweiter', 'ångström', '', null, 7];
  for (const [index, date] of dates.entries()) {
    for (const entityType of ['event', 'task'] as const) {
      const patch = { title: `Item ${index}`, date };
      ops.push(
        newOperation({ actor: 'device', log: ops, entityType, entityId: `${index}`, patch }),
      );
    }
  }
  const workspace = { id: 'organization', name: 'Choir' };
  const options = {
    role: 'owner',
    userId: 'member',
    // Midnight in Vancouver, where hour and day are easiest to get wrong.
    now: '2026-03-02T08:00:00.000Z',
  };

  const browser = await launchBrowser();
  try {
    const context = await browser.newContext({ locale: 'sv-SE', timezoneId: 'Asia/Tokyo' });
    const page = await context.newPage();
    await page.route(`${ORIGIN}/**`, async (route) => {
      const { pathname } = new URL(route.request().url());
      if (pathname === '/') return route.fulfill({ contentType: 'text/html', body: '' });
      const body = await readFile(new URL(`../../../public${pathname}`, import.meta.url));
      return route.fulfill({ contentType: 'text/javascript', body });
    });
    await page.goto(ORIGIN);
    const composed = await page.evaluate(
      async ({ options, workspace, ops }) => {
        const [engineAddress, authorshipAddress] = [
          '/reports/reporting-engine.js',
          '/log/authorship.js',
        ];
        const engine = (await import(
          engineAddress
        )) as typeof import('../../../public/reports/reporting-engine.js');
        const { standingIn } = (await import(
          authorshipAddress
        )) as typeof import('../../../public/log/authorship.js');
        const standing = standingIn(ops, () => undefined);
        return [
          engine.composeReport({ ...options, workspace: { ...workspace, ops, standing } }),
          engine.localMinutes(options.now),
        ];
      },
      { options, workspace, ops },
    );
    assert.deepEqual(composed, [
      composeReport({ ...options, workspace: { ...workspace, ...nodesOwn(ops) } }),
      localMinutes(options.now),
    ]);
  } finally {
    await browser.close();
  }
});

test('a briefing over many long titles can be shared, in any script', () => {
  const titled = (character: string, length: number) =>
    (['event', 'task', 'project', 'expense', 'ai-assignment'] as const).flatMap((entityType) =>
      Array.from({ length: 8 }, (_, index) => ({
        opId: `${entityType}-${index}`,
        actor: 'device',
        clock: index + 1,
        entityType,
        entityId: randomUUID(),
        patch: { title: character.repeat(length), date: '2026-03-09' },
      })),
    );
  const shortestItem = (ops: readonly WorkspaceOperation[]): number => {
    const report = composeReport({
      workspace: { id: randomUUID(), name: 'Choir', ...nodesOwn(ops) },
      role: 'owner',
      userId: randomUUID(),
      now: '2026-03-02T08:00:00.000Z',
    });
    const patch = reportValues(report, true);
    requireShareable([{ entityType: 'ai-report', entityId: randomUUID(), patch }]);
    const texts = report.sections.flatMap(({ items }) => items.map(({ text }) => text.length));
    assert.equal(texts.length, 34);
    return Math.min(...texts);
  };
  assert.equal(shortestItem(titled('a', 400)), 350);
  assert(shortestItem(titled('会', 400)) >= 100);
});
