// The node's four schedulers. A tick that finds nothing to do loads nothing that would do it.

import { type Lifecycle, logTick } from '../node-runtime/common/lifecycle.js';
import { importOnce } from '../node-runtime/common/load-once.js';
import { oncePerCause } from '../node-runtime/common/log.js';
import { readSetting } from '../node-runtime/common/settings.js';
import { createTELKContinuityHost } from '../node-runtime/workforce/telk-continuity-host.js';
import type { Core } from './core.js';
import type { Services } from './services.js';

/**
 * A review has two steps, and the continuity host begins four steps in the minute between two ticks.
 * What is begun beyond that, for whichever organization, only lies before people's own orders.
 */
const NEW_REVIEWS = 2;

const standingApproval = importOnce(
  () => import('../node-runtime/telk-runtime/work-basis/standing-approval.js'),
);

/** Returns the function that stops the continuity host; the lifecycle stops the other three. */
export function startTimers(core: Core, services: Services, { repeat }: Lifecycle) {
  const { journals, management, reports, delegation } = services;
  const { queue, workforce, graph, graphClock } = journals;
  const isDesktop = core.ownerLocal.localOnly();
  const isService = readSetting('TELK_SERVICE_MODE', core.environment);

  const note = oncePerCause();
  const continuity = createTELKContinuityHost({
    queue,
    workforce,
    onError: (error) => logTick('TELK continuity:', error, () => note('TELK continuity:', error)),
    graphRunner: {
      runDue: async () =>
        graph.hasOpenSteps()
          ? graphClock.during(async () => (await management()).graphRunner.runDue())
          : { processed: false },
    },
  });

  async function manage(): Promise<void> {
    // Monitoring finds more work than a language model can do, and people's own orders wait behind it.
    if (graph.hasWaitingReviews()) return;
    const { monitoredOrganizations } = await standingApproval();
    const among = await monitoredOrganizations(core);
    if (among.size === 0) return;
    await (await management()).manager.tick({ maxPerOrg: 2, maxNew: NEW_REVIEWS, among });
  }

  if (isDesktop || isService) {
    continuity.start();
    repeat({ label: 'VESK organization manager:', firstMs: 12_000, everyMs: 60_000, tick: manage });
  }
  if (isDesktop) {
    repeat({
      label: 'Wovent report scheduler:',
      firstMs: 2000,
      everyMs: 60_000,
      tick: async () => (await reports()).scheduler.tick(),
    });
    repeat({
      label: 'VESK training delegation:',
      firstMs: 4500,
      everyMs: 120_000,
      tick: async () => (await delegation()).tick(),
    });
  }
  return continuity.stop;
}
