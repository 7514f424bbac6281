// Runs a key rotation or its recovery and kills its own process before a chosen change to the disk:
//
//   node dying-process.js revoke|recover <data root> <organization> <member> <changes until then>
//
// It ends with status 0 when the work was done before that.

import { promises } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const [, , action, root = '', organizationId = '', removeUserId = '', changes] = process.argv;
let left = Number(changes);

const killing =
  <Args extends unknown[], Result>(call: (...args: Args) => Result) =>
  (...args: Args): Result => {
    if (left === 0) process.kill(process.pid, 'SIGKILL');
    left -= 1;
    return call(...args);
  };

const { open, writeFile, rename, link, rm } = promises;
Object.assign(promises, {
  open: killing(open),
  writeFile: killing(writeFile),
  rename: killing(rename),
  link: killing(link),
  rm: killing(rm),
});
syncBuiltinESMExports();

const { rotateOfflineOrganizationKey, recoverOfflineOrgKeyRotation } = await import(
  '../../node-runtime/telk-runtime/org-key-rotation.js'
);
const order = { root, organizationId, offlineExclusive: true };
if (action === 'recover') await recoverOfflineOrgKeyRotation(order);
else await rotateOfflineOrganizationKey({ ...order, removeUserId, ownerConfirmed: true });
