// The organization worker: picks what an AI employee may learn from and makes its request. Started as
// a program, it has one employee answer once (see docs/ai-engine.md).

import { messageOf } from '../../public/common/text.js';
import { isMainModule } from '../common/main-module.js';
import { main } from './vesk-org-worker/command-line.js';

export { findDataRoot, findEmployee, recordWorkResult } from './vesk-org-worker/command-line.js';
export { approvedEvidence } from './vesk-org-worker/evidence.js';
export { rankApprovedEmployeeEvidence } from './vesk-org-worker/ranking.js';
export { type EmployeeReadiness, employeeSourceReadiness } from './vesk-org-worker/readiness.js';
export { fitRequest, prepareRequest } from './vesk-org-worker/request.js';
export { type Features, krtEmployeeRoleScope } from './vesk-org-worker/role-instructions.js';
export { main };

if (isMainModule(import.meta.url)) {
  try {
    console.log(JSON.stringify(await main(), null, 2));
  } catch (error) {
    console.error(JSON.stringify({ error: messageOf(error), externalActionExecuted: false }));
    process.exitCode = 1;
  }
}
