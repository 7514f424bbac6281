import { importOnce } from '../../common/load-once.js';
import { type Environment, readSetting } from '../../common/settings.js';
import type { ExecutorOptions } from '../../workforce/agent-executor.js';
import { retrieveKRTReferences, toVESKEvidence } from './krt-company-knowledge.js';

const diagnostics = importOnce(() => import('./wovent-diagnostics.js'));

/** The executor's collaborators that only the maker's employees reach. */
export const makerTools = (
  dataRoot: string,
  environment: Environment,
): Pick<ExecutorOptions, 'makerCorpus' | 'diagnosticRunner'> => ({
  makerCorpus: {
    retrieveKRTReferences: (query) =>
      retrieveKRTReferences(query, { corpusPath: readSetting('KRT_CORPUS_PATH', environment) }),
    toVESKEvidence,
  },
  async diagnosticRunner(order) {
    const { scanWovent } = await diagnostics();
    return scanWovent({ ...order, dataRoot, environment });
  },
});
