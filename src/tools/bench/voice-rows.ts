// Whether talking to VESK gets slower as an organization grows.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { createVESKHUDService } from '../../node-runtime/voice/vesk-hud-service.js';
import { createNodeAuthority } from '../../node-runtime/workforce/node-authority.js';
import type { WorkspaceOperation } from '../../public/log/core.js';
import { MANAGER_ROLE } from '../../public/workforce/named-employees.js';
import { compareBestTimes, type Row, type Way } from './row.js';
import { sampleLog } from './sample-log.js';
import { ROOM_ENVELOPES, sampleOrganization } from './sample-organization.js';

/** One call is too short to measure. */
const CALLS = 50;

async function askingForContext(
  root: string,
  log: readonly WorkspaceOperation[],
): Promise<Way<void>> {
  const { accounts, token, userId, organizationId, loadOrganization, writeToRoom } =
    await sampleOrganization(root, log);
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

export async function* voiceRows(folder: string): AsyncGenerator<Row> {
  const log = sampleLog();
  yield {
    title: 'hud/context in a room of 29,000 operations / in a room of 100',
    ratio: await compareBestTimes(
      await askingForContext(join(folder, 'large'), log.slice(0, ROOM_ENVELOPES)),
      await askingForContext(join(folder, 'small'), log.slice(0, 100)),
    ),
    limit: 2,
  };
}
