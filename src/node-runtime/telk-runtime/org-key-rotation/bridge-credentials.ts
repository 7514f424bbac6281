// The connections to outside AI providers, which are sealed under keys derived from the organization's.
// Their ledgers stay as they are: a signature made anew would say nothing about the past.

import { join } from 'node:path';
import { UNIVERSAL_AI_PROVIDERS } from '../../../public/ai-bridge/provider-table.js';
import {
  openConnection,
  type Slot,
  scopeFolder,
  sealConnection,
  slotPath,
} from '../../ai-bridge/universal-ai-bridge/credentials.js';
import { namesIn, readBytesFile } from '../../common/files.js';
import { isRefusal } from '../../common/refusal.js';
import { parsed, type Rekeying } from './sealing.js';

/** Null for an empty slot, and for one that does not open: it can be connected again by hand. */
async function opened({ root, oldKey }: Rekeying, slot: Slot) {
  try {
    const prior = await readBytesFile(join(root, slotPath(slot)));
    const connection = prior && openConnection(oldKey, slot, parsed(prior));
    return connection && !isRefusal(connection) ? { prior, connection } : null;
  } catch {
    return null;
  }
}

/** Seals every connection again but the removed member's own. */
export async function rekeyBridgeCredentials(
  rekeying: Rekeying,
  removedUserId: string,
): Promise<void> {
  const { root, organizationId, newKey, stageFile } = rekeying;
  for (const scope of ['personal', 'organization'] as const) {
    const subjects = await namesIn(join(root, scopeFolder(organizationId, scope))).catch(() => []);
    for (const subject of subjects.filter((name) => name !== removedUserId)) {
      for (const { id: provider } of UNIVERSAL_AI_PROVIDERS) {
        const slot = { organizationId, scope, subject, provider };
        const found = await opened(rekeying, slot);
        if (!found) continue;
        const next = Buffer.from(sealConnection(newKey, slot, found.connection));
        await stageFile(slotPath(slot), found.prior, next);
      }
    }
  }
}
