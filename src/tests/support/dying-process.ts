// Runs a key rotation or its recovery and kills its own process before a chosen change to the disk:
//
//   node dying-process.js revoke|recover <data root> <organization> <member> <changes until then>
//
// It ends with status 0 when the work was done before that.

import { watchDisk } from './disk-calls.js';

const [, , action, root = '', organizationId = '', removeUserId = '', changes] = process.argv;
let left = Number(changes);
watchDisk(() => {
  if (left === 0) process.kill(process.pid, 'SIGKILL');
  left -= 1;
});

const { rotateOfflineOrganizationKey, recoverOfflineOrgKeyRotation } = await import(
  '../../node-runtime/telk-runtime/org-key-rotation.js'
);
const order = { root, organizationId, offlineExclusive: true };
if (action === 'recover') await recoverOfflineOrgKeyRotation(order);
else await rotateOfflineOrganizationKey({ ...order, removeUserId, ownerConfirmed: true });
