// Whether a call to an outside provider is recorded as fast in a ledger that is nearly full.
import { randomBytes, randomUUID } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type Slot,
  slotPath,
} from '../../node-runtime/ai-bridge/universal-ai-bridge/credentials.js';
import { createLedgers } from '../../node-runtime/ai-bridge/universal-ai-bridge/ledger.js';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { rewrite } from './plain-rewrite.js';
import { compareTimes, type Row } from './row.js';
import { sampleMember } from './sample-members.js';

const ENTRIES = 19_000;

export async function* bridgeRows(root: string): AsyncGenerator<Row> {
  const { organizationId, userId } = sampleMember();
  const slot: Slot = { organizationId, scope: 'personal', subject: userId, provider: 'openai' };
  const key = randomBytes(32);
  const ledgers = createLedgers(root);
  async function record(): Promise<void> {
    await ledgers.check(slot);
    await ledgers.append(slot, key, {
      id: randomUUID(),
      date: '2026-01-01',
      at: '2026-01-01T08:00:00.000Z',
      actor: userId,
      status: 'completed',
      promptSha256: sha256Hex('A request'),
      outputSha256: sha256Hex('An answer'),
    });
  }

  await record();
  const path = join(root, slotPath(slot, '-audit'));
  const entry = (await readFile(path, 'utf8')).slice(1, -1);
  const ledger = Buffer.from(`[${Array.from({ length: ENTRIES }, () => entry).join(',')}]`);
  await writeFile(path, ledger);
  yield {
    title: 'an entry in a bridge ledger of 19,000 / a flushed rewrite of the ledger',
    ratio: await compareTimes({ run: record }, { run: () => rewrite(join(root, 'plain'), ledger) }),
    limit: 2,
  };
}
