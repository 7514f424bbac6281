import assert from 'node:assert/strict';
import { after, type TestContext, test } from 'node:test';
import { levelsOf, strength } from '../../../public/voice/vesk-original-wave/levels.js';
import { HOST_NAME } from '../../../public/voice/vesk-original-wave/protocol.js';
import type * as Host from '../../../public/voice/vesk-wave-host.js';
import { launchBrowser } from '../support/browser.js';
import { eventually } from '../support/organization-pages.js';
import { openFrame, servePageFiles } from '../support/page-files.js';
import { standInDesktop } from '../support/voice.js';

const [browser, files] = await Promise.all([launchBrowser(), servePageFiles()]);
after(() => Promise.all([browser.close(), files.stop()]));

async function openWave(t: TestContext) {
  const page = await browser.newPage({ serviceWorkers: 'block' });
  t.after(() => page.close());
  const desktop = standInDesktop();
  await desktop.install(page);
  await page.addInitScript(() => {
    const { clearRect } = CanvasRenderingContext2D.prototype;
    CanvasRenderingContext2D.prototype.clearRect = function (...area) {
      this.canvas.dataset.drawn = String(Number(this.canvas.dataset.drawn ?? 0) + 1);
      clearRect.apply(this, area);
    };
  });
  await openFrame(page, files.address);
  const shown = await page.evaluateHandle(async (path) => {
    const state = { view: 'organization', id: 'club', state: 'THINKING', allowed: true };
    const { mountOriginalVESKWave } = (await import(path)) as typeof Host;
    mountOriginalVESKWave(document.querySelector('iframe'), {
      mode: () => state.view as 'owner',
      organizationId: () => state.id,
      state: () => state.state as 'IDLE',
      allowed: () => state.allowed,
    });
    return state;
  }, '/voice/vesk-wave-host.js');
  const frame = page.frameLocator('iframe');
  return {
    page,
    desktop,
    change: (changes: object) => shown.evaluate((state, to) => Object.assign(state, to), changes),
    reads: (text: string) => eventually(() => frame.locator('#state').textContent(), text),
    drawn: async () => Number(await frame.locator('canvas').getAttribute('data-drawn')),
    async polls(count: number): Promise<void> {
      const enough = desktop.waveRequests.length + count;
      await eventually(async () => desktop.waveRequests.length >= enough, true);
    },
  };
}

test('peaks are scaled for their source and spread over the columns', () => {
  const close = (value: number) => Math.round(value * 1000) / 1000;
  assert.deepEqual(
    [0.0008, 0.0218, NaN, '1'].map((peak) => close(strength(peak, false))),
    [0, 1, 0, 0],
  );
  assert.deepEqual(
    [0.0025, 0.1075, 7].map((peak) => close(strength(peak, true))),
    [0, 0.683, 1],
  );
  assert.equal(levelsOf('THINKING', 1, [1]).target, 0);
  const peaks = Array.from({ length: 160 }, (_, index) => Number(index === 159));
  assert.equal(levelsOf('listening', 0, peaks).history.indexOf(1), 79);
});

test('a flat wave is drawn once, and again when its level or size changes', async (t) => {
  const { page, change, reads, drawn, polls } = await openWave(t);
  await reads('VESK THINKING, microphone active');
  await polls(4);
  assert.equal(await drawn(), 1);
  await page.setViewportSize({ width: 600, height: 700 });
  await eventually(drawn, 2);

  await change({ state: 'SPEAKING' });
  await eventually(async () => (await drawn()) > 10, true);
  await change({ state: 'THINKING' });
  await eventually(async () => {
    const before = await drawn();
    await polls(4);
    return (await drawn()) - before;
  }, 0);
});

test('a missing sound meter is reported only after a while, since its first level comes late', async (t) => {
  const { page, desktop, polls } = await openWave(t);
  const notice = page.frameLocator('iframe').locator('#safe-notice');
  const shown = await notice.evaluateHandle((line) => {
    const texts: (string | null)[] = [];
    new MutationObserver(() => texts.push(line.textContent)).observe(line, { childList: true });
    return texts;
  });
  const { waveSnapshot } = desktop.handlers;
  let missing = 5;
  desktop.handlers.waveSnapshot = async (request) => {
    missing -= 1;
    return { ...(await waveSnapshot(request)), meter_online: missing < 0 };
  };
  await polls(8);
  assert.deepEqual(await shown.jsonValue(), []);
  missing = Infinity;
  await notice.filter({ hasText: 'Microphone audio level unavailable' }).waitFor();
});

test('a frame shows only the view that it is allowed, and no levels of the organization before', async (t) => {
  const { desktop, change, reads } = await openWave(t);
  for (const forbidden of [{ view: 'owner' }, { allowed: false }, { id: '' }]) {
    await change({ view: 'organization', allowed: true, id: 'club' });
    await reads('VESK THINKING, microphone active');
    await change(forbidden);
    await reads('VESK IDLE, microphone off');
  }
  assert.ok(desktop.waveRequests.every(({ view }) => view === 'organization'));

  const { waveSnapshot } = desktop.handlers;
  desktop.handlers.waveSnapshot = async (request) => {
    await change({ id: crypto.randomUUID() });
    return waveSnapshot(request);
  };
  await change({ id: 'club' });
  await reads('VESK UNAVAILABLE, microphone off');
});

test('the preview shows its level without a meter, and asks once to quit', async (t) => {
  const page = await browser.newPage({
    serviceWorkers: 'block',
    viewport: { width: 99, height: 99 },
  });
  t.after(() => page.close());
  await page.route(/wave-bridge\.js$/, (route) =>
    route.fulfill({
      contentType: 'text/javascript',
      body: `globalThis.${HOST_NAME} = { api: {
        get_snapshot: async () => ({ state: 'IDLE', microphone_enabled: true }),
        quit_app: async () => (document.title += ' quit'),
      } };`,
    }),
  );
  const picture = () =>
    page.locator('canvas').evaluate((canvas: HTMLCanvasElement) => canvas.toDataURL());
  await page.goto(`${files.address}/vesk-original-wave.html?qa_level=0.5`);
  await page.getByText('Microphone audio level unavailable').waitFor();

  await page.goto(`${files.address}/vesk-original-wave.html?qa=1&qa_level=0.5&autoclose=1`);
  await page.waitForFunction(() => document.title.endsWith('quit'));
  const before = await picture();
  await eventually(async () => (await picture()) === before, false);
  assert.match(await page.title(), /soundwave quit$/);
  assert.equal(await page.locator('#safe-notice').textContent(), '');
});
