// The organization worker: picks what an AI employee may learn from and makes its request. Started as
// a program, it has one employee answer once (see docs/ai-engine.md). The node imports what it needs
// from the folder of the same name, so that only the program knows the packs.

import { messageOf } from '../../public/common/text.js';
import { isMainModule } from '../common/main-module.js';
import {
  answerOnce,
  type CommandLineOptions,
  findDataRoot,
} from './vesk-org-worker/command-line.js';

export type { Features } from './features.js';
export { findDataRoot, findEmployee, recordWorkResult } from './vesk-org-worker/command-line.js';
export { approvedEvidence } from './vesk-org-worker/evidence.js';
export { rankApprovedEmployeeEvidence } from './vesk-org-worker/ranking.js';
export { employeeSourceReadiness } from './vesk-org-worker/readiness.js';
export { fitRequest, prepareRequest } from './vesk-org-worker/request.js';
export { krtEmployeeRoleScope } from './vesk-org-worker/role-instructions.js';

/** Assembles the program, as `server.ts` does the node. */
export async function main(
  args: readonly string[] = process.argv.slice(2),
  root = findDataRoot(),
  options: Partial<CommandLineOptions> = {},
) {
  const { guardAnswer } = await import('../packs/answer-guards.js');
  const { loadMakerFeatures } = await import('../packs/maker/maker-features.js');
  const features = options.features ?? (await loadMakerFeatures());
  return answerOnce(args, root, { guardAnswer, ...options, features });
}

if (isMainModule(import.meta.url)) {
  try {
    console.log(JSON.stringify(await main(), null, 2));
  } catch (error) {
    console.error(JSON.stringify({ error: messageOf(error), externalActionExecuted: false }));
    process.exitCode = 1;
  }
}
