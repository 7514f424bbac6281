// What the live wave costs, which every window asks for twelve times a second.
import {
  type Bridged,
  NEEDS_XVFB,
  openMachine,
} from '../../tests/pages/support/desktop-machine.js';
import { median, type Row } from './row.js';

/** Runs in the main window. Its clock is coarse, so each time is that of many calls. */
async function timeByTurns() {
  const { VeskDesktop } = globalThis as Bridged;
  async function time(call: () => Promise<unknown>): Promise<number> {
    const start = performance.now();
    for (let calls = 0; calls < 20; calls += 1) await call();
    return performance.now() - start;
  }
  const times = { snapshots: [] as number[], fetches: [] as number[] };
  for (let round = 0; round < 15; round += 1) {
    times.snapshots.push(
      await time(() => VeskDesktop.waveSnapshot({ view: 'organization', state: 'LISTENING' })),
    );
    times.fetches.push(await time(async () => (await fetch('/api/health')).json()));
  }
  return times;
}

export async function* desktopRows(): AsyncGenerator<Row> {
  if (NEEDS_XVFB.skip) return;
  const machine = await openMachine();
  try {
    const { page } = await machine.start('shell');
    // Pages keep their files once somebody has signed in, and here nobody does.
    await page.evaluate(async () => {
      await navigator.serviceWorker.register('./sw.js');
      await navigator.serviceWorker.ready;
    });
    const { snapshots, fetches } = await page.evaluate(timeByTurns);
    const title = 'Wave snapshot through the page bridge / fetch of /api/health';
    yield { title, ratio: median(snapshots) / median(fetches), limit: 1 };
  } finally {
    await machine.close();
  }
}
