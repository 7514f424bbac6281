// All services of a node. Most are loaded and built when a request or a tick first needs them, so a
// node starts quickly and an idle one stays small.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { MESH_FOLDER } from '../node-runtime/common/files.js';
import type { Lifecycle } from '../node-runtime/common/lifecycle.js';
import { logFailure } from '../node-runtime/common/log.js';
import { readSetting } from '../node-runtime/common/settings.js';
import { unguardedEntries } from '../public/common/feature-organizations.js';
import type { Core } from './core.js';
import { assembleJournals, type Journals } from './journals.js';

async function chooseModel({ environment }: Core) {
  const { createConfiguredTELKReasoning } = await import(
    '../node-runtime/telk-runtime/reasoning/model-route-config.js'
  );
  return createConfiguredTELKReasoning({
    env: environment,
    async localModel(request, call) {
      const { runPinnedVESK } = await import('../node-runtime/workforce/local-model.js');
      return runPinnedVESK(request, { ...call, environment });
    },
  }).infer;
}

export async function assembleServices(core: Core, { onClose, onDemand }: Lifecycle) {
  const { root, environment, accounts } = core;

  const stores = onDemand(async () => (await import('./stores.js')).assembleStores(core));
  const legalLibrary = onDemand(async () => {
    const pack = await import('../node-runtime/packs/maker/krt-legal-templates.js');
    return pack.createKRTLegalTemplateLibrary({
      principal: accounts.authorizePrivateVault,
      environment,
    });
  });
  const model = onDemand(() => chooseModel(core));
  const engine = onDemand(async () =>
    (await import('./engine.js')).assembleEngine(core, journals, await model()),
  );
  const reports = onDemand(async () => {
    const wing = await import('../node-runtime/reports/report-scheduler.js');
    const scheduler = wing.createReportScheduler({
      ...core,
      authorize: accounts.authorizeAIManager,
    });
    return { scheduler, routes: [wing.createReportScheduleRoute(scheduler)] };
  });
  const mesh = onDemand(async () => (await import('./mesh.js')).assembleMesh(core, journals));
  const journals: Journals = assembleJournals(core, {
    executeApproved: async (task) => (await engine()).executor.executeApproved(task),
    status: async () => (await engine.ifAssembled())?.executor.status() ?? { busy: false },
  });
  onClose(journals.graph.close);
  const management = onDemand(async () =>
    (await import('./management.js')).assembleManagement(
      core,
      journals,
      await engine(),
      await stores(),
    ),
  );
  const voice = onDemand(async () =>
    (await import('./voice.js')).assembleVoice(core, journals, await engine(), await management()),
  );
  const delegation = onDemand(async () => {
    const wing = await import('../node-runtime/workforce/training-delegation.js');
    return wing.createTrainingDelegationService(core);
  });

  for (const entry of unguardedEntries()) {
    logFailure(
      `organizations.json: ${entry} lacks its id or its name, so no guard checks that organization's AI answers`,
    );
  }
  // A wrong setting must stop the start, and not some later request.
  if (readSetting('TELK_MODEL_ROUTE', environment) === 'professional-service') await model();
  if (readSetting('VESK_CUSTOM_TTS_QA_ENABLED', environment)) await voice();

  return {
    stores,
    legalLibrary,
    engine,
    reports,
    mesh,
    journals,
    management,
    voice,
    delegation,

    /** Marks what an earlier process left running as interrupted. Fails on a damaged journal. */
    async recover(): Promise<void> {
      await journals.authority.recoverInterrupted();
      await journals.queue.recover();
      await journals.workforce.recover();
      journals.graph.recover();
      if (existsSync(join(root, MESH_FOLDER))) await (await mesh()).recover();
    },

    /** Ends the model calls and workers that are running, and admits no more. */
    stopWork: () =>
      Promise.all(
        [engine, management, voice].map(async (group) => (await group.ifAssembled())?.close()),
      ),
  };
}

export type Services = Awaited<ReturnType<typeof assembleServices>>;
