// Whether talking to VESK gets slower as an organization grows.
import { randomUUID } from 'node:crypto';
import { createAuthService } from '../../node-runtime/accounts/auth-service.js';
import { roomProof, sealOperation } from '../../node-runtime/common/envelopes.js';
import { makeScratchFolder, removeFolder } from '../../node-runtime/common/files.js';
import { createQueueLock } from '../../node-runtime/common/queue-lock.js';
import { createVESKHUDService } from '../../node-runtime/voice/vesk-hud-service.js';
import { createNodeAuthority } from '../../node-runtime/workforce/node-authority.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import { createRoomWriter } from '../../node-runtime/workspace/room-writer.js';
import { createWorkspaceRooms } from '../../node-runtime/workspace/workspace-rooms.js';
import type { WorkspaceOperation } from '../../public/log/core.js';
import { MANAGER_ROLE } from '../../public/workforce/named-employees.js';
import { foundOrganization } from './node-rows.js';
import { compareBestTimes, type Row, type Way } from './row.js';
import { sampleLog } from './sample-log.js';

/** One call is too short to measure. */
const CALLS = 50;

async function askingForContext(
  root: string,
  log: readonly WorkspaceOperation[],
): Promise<Way<void>> {
  const accounts = createAuthService(root);
  const { token, userId, organizationId, secret } = await foundOrganization(accounts);
  const key = Buffer.from(secret, 'base64url');
  const rooms = createWorkspaceRooms(root);
  const messages = log.map((operation) => sealOperation(key, operation));
  await rooms.writeRoom(organizationId, { proof: roomProof(key), messages });
  const loadOrganization = createOrganizationLoader({ root, rooms });
  const writeToRoom = createRoomWriter({ rooms, loadOrganization, withLock: createQueueLock() });
  const patch = { name: 'VESK', managementRole: MANAGER_ROLE };
  await writeToRoom({ organizationId, actor: userId, conflict: 'The room changed' }, () => ({
    changes: [{ entityType: 'ai-employee', entityId: randomUUID(), patch }],
    answer: null,
  }));
  const { context } = createVESKHUDService({
    authorize: accounts.authorizeAIManager,
    authority: createNodeAuthority(root),
    loadOrganization,
    writeToRoom,
  });
  const request = { headers: { authorization: `Bearer ${token}` } };
  return {
    prepare() {},
    async run() {
      for (let call = 0; call < CALLS; call += 1) await context(request, organizationId);
    },
  };
}

export async function* voiceRows(): AsyncGenerator<Row> {
  const large = await makeScratchFolder('wovent-bench-');
  const small = await makeScratchFolder('wovent-bench-');
  try {
    const log = sampleLog();
    yield {
      title: 'hud/context in a room of 29,000 operations / in a room of 100',
      ratio: await compareBestTimes(
        await askingForContext(large, log.slice(0, 29_000)),
        await askingForContext(small, log.slice(0, 100)),
      ),
      limit: 2,
    };
  } finally {
    await Promise.all([large, small].map(removeFolder));
  }
}
