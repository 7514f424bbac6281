// The node as a service of the operating system: without the desktop, without anybody signed in,
// and reached from other machines only through an HTTPS gateway in front of it.
//
//   node dist/node-runtime/telk-runtime/service-host.js

import { isAbsolute, resolve } from 'node:path';
import { readSetting } from '../common/settings.js';

const dataRoot = readSetting('COLLAB_DATA_DIR');

/** Why the node must not run as a service with these settings; null when it may. */
function findObjection(): string | null {
  if (!readSetting('TELK_SERVICE_OWNER_APPROVED')) {
    return 'TELK standalone service requires deliberate owner-approved deployment';
  }
  if (!isAbsolute(dataRoot)) {
    return 'TELK service needs an explicit existing organization storage root';
  }
  if (!['localhost', '127.0.0.1'].includes(readSetting('HOST'))) {
    return 'TELK service will not expose an unprotected HTTP listener';
  }
  if (
    readSetting('TELK_MODEL_ROUTE') === 'professional-service' &&
    !readSetting('TELK_MODEL_OWNER_APPROVED')
  ) {
    return 'Professional inference service enrollment missing';
  }
  return null;
}

const objection = findObjection();
if (objection === null) {
  Object.assign(process.env, {
    COLLAB_DATA_DIR: resolve(dataRoot),
    HOST: '127.0.0.1',
    TELK_SERVICE_MODE: '1',
    WOVENT_GATEWAY_MODE: '1',
  });
  // Loaded only now, so that none of its modules can have read the settings as they were before.
  const { runNode } = await import('../../server.js');
  await runNode();
} else {
  console.error(objection);
  process.exitCode = 1;
}
