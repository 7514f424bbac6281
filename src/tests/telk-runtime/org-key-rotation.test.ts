import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdtempSync,
  promises,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { withLockFile } from '../../node-runtime/common/lock-file.js';
import {
  assertNoPendingOrgKeyRotations,
  listPendingOrgKeyRotations,
  recoverOfflineOrgKeyRotation,
  rotateOfflineOrganizationKey,
} from '../../node-runtime/telk-runtime/org-key-rotation.js';
import { fieldsOf, listOf } from '../../public/common/fields.js';
import { messageOf } from '../../public/common/text.js';
import { watchDisk } from '../support/disk-calls.js';
import { watchFlushes } from '../support/power-cut.js';
import {
  BEN,
  CLEO,
  CLUB,
  type DataRoot,
  dataRoot,
  FAMILY,
  OWNER,
  openDataRoot,
  writeAccounts,
  writeStores,
} from '../support/sealed-organization.js';
import { until } from '../support/until.js';

const INCOMPLETE =
  'TELK_ORG_REKEY: incomplete key rotation requires authenticated offline recovery';

async function openFilledRoot(t: TestContext): Promise<DataRoot> {
  const data = openDataRoot(t);
  writeAccounts(data);
  await writeStores(data);
  return data;
}

type Order = Parameters<typeof rotateOfflineOrganizationKey>[0];

const revoke = ({ root }: DataRoot, more: Partial<Order> = {}) =>
  rotateOfflineOrganizationKey({
    root,
    organizationId: CLUB,
    removeUserId: BEN,
    offlineExclusive: true,
    ownerConfirmed: true,
    ...more,
  });

const recover = ({ root }: DataRoot, organizationId = CLUB) =>
  recoverOfflineOrgKeyRotation({ root, organizationId, offlineExclusive: true });

const withoutCiphertext = (envelope: object) => ({ ...envelope, iv: '', data: '' });

const rowsOf = (fields: unknown, name: string) => listOf(fieldsOf(fields)[name]).map(fieldsOf);

test('a removed member’s key opens nothing any more, and the new one opens everything', async (t) => {
  const data = await openFilledRoot(t);
  const oldSecret = data.organization().secret;
  const family = data.organization(FAMILY);
  const before = data.openedWith(oldSecret);
  const room = data.read(`${CLUB}.json`);

  assert.deepEqual(await revoke(data), {
    schema: 'krt.telk.offline-org-key-rotation.v1',
    organizationId: CLUB,
    removedMemberId: BEN,
    keyEpoch: 6,
    migratedOperations: 2,
    migratedDocuments: 2,
    migratedReviewedExperiences: 1,
    invalidatedOldKeyQualificationReviews: 1,
    migratedVerifiedSheetAudits: 1,
    migratedVerifiedSheetPeerReviews: 1,
    migratedHumanSheetQualificationReviews: 1,
    changedFiles: 10,
    forwardAccessRevoked: true,
    priorDownloadedCiphertextCannotBeRevoked: true,
    offlineOnly: true,
  });

  const { secret, keyEpoch, members, revokedMemberCount } = data.organization();
  assert.deepEqual(
    { keyEpoch, revokedMemberCount, members: listOf(members).map((each) => fieldsOf(each).userId) },
    { keyEpoch: 6, revokedMemberCount: 1, members: [OWNER, CLEO] },
  );
  assert.throws(() => data.openedWith(oldSecret));
  const after = new Map(data.openedWith(secret));
  const reviews = `wovent-owner-node/telk-qualification-reviews/${CLUB}.enc.json`;
  const [revoked] = listOf(JSON.parse(String(after.get(reviews)))).map(fieldsOf);
  assert.equal(Date.parse(String(revoked?.revokedAt)) > Date.parse('2026-01-01'), true);
  assert.match(String(revoked?.revocationReason), /^ORG_KEY_ROTATION/);
  after.set(reviews, before.get(reviews));
  assert.deepEqual(after, before);

  const rekeyed = data.read(`${CLUB}.json`);
  assert.deepEqual(
    rowsOf(rekeyed, 'messages').map(withoutCiphertext),
    rowsOf(room, 'messages').map(withoutCiphertext),
  );
  assert.equal(rekeyed.encryptionKeyEpoch, 6);

  const accounts = data.read('wovent-accounts.json');
  assert.deepEqual(
    rowsOf(accounts, 'invites').map(({ orgId, used }) => [orgId, used]),
    [
      [CLUB, true],
      [FAMILY, false],
    ],
  );
  assert.equal(rowsOf(accounts, 'documentServiceSessions').length, 1);
  assert.deepEqual(data.organization(FAMILY), family);
  assert.deepEqual(
    [...data.snapshot().keys()].filter((path) => path.includes('org-key-rotations')),
    [],
  );
});

test('a second key change keeps an audit’s signed digest and a review’s first revocation', async (t) => {
  const data = await openFilledRoot(t);
  const path = [...data.snapshot().keys()].find((name) => name.includes('telk-sheet-audits'));
  const { ciphertextSha256 } = data.read(path ?? '');
  const reviews = () =>
    data
      .openedWith(data.organization().secret)
      .get(join('wovent-owner-node', 'telk-qualification-reviews', `${CLUB}.enc.json`));
  await revoke(data);
  const revoked = reviews();
  await revoke(data, { removeUserId: CLEO });
  assert.match(String(revoked), /"revokedAt":"20/);
  assert.equal(reviews(), revoked);
  const audit = data.read(path ?? '');
  assert.equal(audit.signedOriginalCiphertextSha256, ciphertextSha256);
  assert.notEqual(audit.ciphertextSha256, ciphertextSha256);
  assert.equal(audit.encryptionKeyEpoch, 7);
});

test('an organization that stores nothing gets its new key as well', async (t) => {
  const data = openDataRoot(t);
  writeAccounts(data);
  const { changedFiles, keyEpoch } = await revoke(data, { organizationId: FAMILY });
  assert.deepEqual({ changedFiles, keyEpoch }, { changedFiles: 1, keyEpoch: 2 });
});

test('whatever is not as expected ends the rotation before any file changes', async (t) => {
  const room = `${CLUB}.json`;
  const documents = `documents/${CLUB}`;
  const owned = 'wovent-owner-node';
  const swapped = (data: DataRoot) => {
    const [first, second] = rowsOf(data.read(room), 'messages');
    data.write(room, {
      ...data.read(room),
      messages: [{ ...first, id: second?.id }, second],
    });
  };
  const renamed = (data: DataRoot, path: string) =>
    data.write(path, { ...data.read(path), organizationId: FAMILY });
  const cases: readonly (readonly [
    damage: (data: DataRoot) => unknown,
    message: string | RegExp,
    order?: Partial<Order>,
  ])[] = [
    [() => 0, 'owner-approved offline member rotation required', { ownerConfirmed: false }],
    [() => 0, 'owner-approved offline member rotation required', { organizationId: '../club' }],
    [() => 0, 'organization not registered', { organizationId: BEN }],
    [() => 0, 'only a non-owner enrolled member can be revoked', { removeUserId: OWNER }],
    [() => 0, 'only a non-owner enrolled member can be revoked', { removeUserId: CLUB }],
    [
      (data) => data.write(`${owned}/org-key-rotations/${FAMILY}.json`, '{}'),
      'incomplete key rotation requires authenticated offline recovery',
    ],
    [
      (data) => data.write(room, { ...data.read(room), proof: 'x'.repeat(43) }),
      'workspace proof or room integrity mismatch',
    ],
    [swapped, 'workspace authenticated operation mismatch'],
    [
      (data) => data.write(`${documents}/${BEN}.wvn`, 'unlisted'),
      `orphan encrypted archive requires owner reconciliation: ${BEN}.wvn`,
    ],
    [
      (data) => renamed(data, `${owned}/telk-reviewed-experience/${CLUB}.enc.json`),
      'unknown reviewed memory format',
    ],
    [
      (data) => data.write(`${owned}/telk-sheet-audits/${CLUB}/notes.txt`, 'x'),
      'unknown sheet audit file requires owner reconciliation: notes.txt',
    ],
    [
      (data) => {
        const path = [...data.snapshot().keys()].find((name) => name.includes('peer')) ?? '';
        data.write(path, { ...data.read(path), signed: { receipt: { mode: 'sheet-audit' } } });
      },
      'old peer review cryptographic metadata invalid',
    ],
    [
      (data) => {
        const path = `${owned}/telk-qualification-reviews/${CLUB}.enc.json`;
        data.write(path, { ...data.read(path), iv: 'A'.repeat(16) });
      },
      'existing organization ciphertext failed authentication',
    ],
  ];
  for (const [damage, message, order] of cases) {
    const data = await openFilledRoot(t);
    damage(data);
    const before = data.snapshot();
    await assert.rejects(revoke(data, order), { message: `TELK_ORG_REKEY: ${String(message)}` });
    assert.deepEqual(data.snapshot(), before, String(message));
  }
});

test('a document that nobody can open keeps no member in the organization', async (t) => {
  const data = await openFilledRoot(t);
  const index = `documents/${CLUB}/index.json`;
  const [first, second] = listOf(data.read(index)).map(fieldsOf);
  const bytes = randomBytes(40);
  const foreign = { ...first, size: bytes.length, sha256: sha256Hex(bytes) };
  const path = `documents/${CLUB}/${String(first?.id)}.wvn`;
  data.write(path, bytes);
  // What is damaged on the node's disk, on the other hand, may still be restored from a backup.
  await assert.rejects(revoke(data), {
    message: 'TELK_ORG_REKEY: controlled document digest mismatch',
    path,
  });
  data.write(index, [foreign, second]);
  assert.equal((await revoke(data)).migratedDocuments, 1);
  assert.deepEqual(listOf(data.read(index))[0], foreign);
  assert.deepEqual(readFileSync(join(data.root, path)), bytes);
});

test('a change that comes in between is neither overwritten nor undone', async (t) => {
  const data = await openFilledRoot(t);
  const beforeReplacing = async () => {
    // Nobody may start a node from here on.
    await assert.rejects(assertNoPendingOrgKeyRotations(data.root), { message: INCOMPLETE });
    data.write(`${CLUB}.json`, { late: 'change' });
  };
  await assert.rejects(revoke(data, { beforeReplacing }), {
    message: 'TELK_ORG_REKEY: storage changed during offline rekey; refusing to overwrite',
  });
  assert.deepEqual(data.read(`${CLUB}.json`), { late: 'change' });
  assert.deepEqual(await listPendingOrgKeyRotations(data.root), []);
});

test('the command line’s copies of the log get the new key too', async (t) => {
  const data = await openFilledRoot(t);
  const room = data.read(`${CLUB}.json`);
  const backup = (time: number): string => `${CLUB}.json.worklog-backup-${time}`;
  const underEarlierKey = { ...room, proof: 'e'.repeat(43) };
  data.write(backup(1), underEarlierKey);
  data.write(backup(2), room);
  await revoke(data);
  assert.deepEqual(data.read(backup(1)), underEarlierKey);
  renameSync(join(data.root, backup(2)), join(data.root, `${CLUB}.json`));
  data.openedWith(data.organization().secret);
});

test('a room that the command line is replacing is waited for, and not overwritten', async (t) => {
  const data = await openFilledRoot(t);
  const { rotation } = await withLockFile(join(data.root, `${CLUB}.json`), async () => {
    // Whoever looks for the lock's holder clears this dead one's sign away.
    const deadSign = join(data.root, `${CLUB}.json.lock-0-0-dead`);
    writeFileSync(deadSign, '');
    const started = revoke(data);
    await until(() => !existsSync(deadSign));
    data.write(`${CLUB}.json`, { late: 'change' });
    return { rotation: started };
  });
  await assert.rejects(rotation, /storage changed during offline rekey/);
});

test('of two rotations at the same moment neither loses the other’s key', async (t) => {
  for (let round = 0; round < 5; round += 1) {
    const data = await openFilledRoot(t);
    const orders = [{}, { organizationId: FAMILY }, {}];
    const results = await Promise.allSettled(orders.map((order) => revoke(data, order)));
    for (const [index, result] of results.entries()) {
      if (result.status === 'fulfilled') continue;
      const { organizationId = CLUB } = orders[index] ?? {};
      assert.match(String(result.reason), /incomplete key rotation|storage changed|non-owner/);
      if (organizationId === FAMILY) await revoke(data, { organizationId });
    }
    data.openedWith(data.organization().secret);
    assert.equal(await assertNoPendingOrgKeyRotations(data.root), true);
  }
});

test('a recovery does not touch a rotation that is still running', async (t) => {
  const data = await openFilledRoot(t);
  const beforeReplacing = () =>
    assert.rejects(recover(data), {
      message: 'TELK_ORG_REKEY: this key rotation or its recovery is still running',
    });
  await revoke(data, { beforeReplacing });
  data.openedWith(data.organization().secret);
  assert.deepEqual(await recover(data), { recovered: false });
});

const JOURNAL = `wovent-owner-node/org-key-rotations/${CLUB}.json`;

/** A data root as a process leaves it that is killed right after it has written its journal. */
async function openInterruptedRoot(t: TestContext): Promise<DataRoot> {
  const [data, copy] = [await openFilledRoot(t), openDataRoot(t)];
  const beforeReplacing = async () => cpSync(data.root, copy.root, { recursive: true });
  await revoke(data, { beforeReplacing });
  rmSync(data.root, { recursive: true });
  renameSync(copy.root, data.root);
  return data;
}

const RECOVERED = { recovered: true, organizationId: CLUB, previousStateRestored: true };

test('an altered backup is never brought back', async (t) => {
  const data = await openInterruptedRoot(t);
  const journal = data.read(JOURNAL);
  // A change that doesn't say whether its file existed would remove it.
  const vague = { ...fieldsOf(listOf(journal.changes)[0]), existed: null };
  for (const altered of [{ stage: data.root }, { changes: [vague] }]) {
    data.write(JOURNAL, { ...journal, ...altered });
    await assert.rejects(recover(data), {
      message: 'TELK_ORG_REKEY: rotation journal integrity invalid',
    });
  }
  data.write(JOURNAL, journal);
  const backup = join(String(journal.stage), 'old-0000.bin');
  renameSync(backup, `${backup}.kept`);
  writeFileSync(backup, 'altered');
  await assert.rejects(recover(data), {
    message: `TELK_ORG_REKEY: recovery backup hash invalid: ${CLUB}.json`,
  });
  await assert.rejects(revoke(data), { message: INCOMPLETE });
  renameSync(`${backup}.kept`, backup);

  // The data may be elsewhere by now than the journal says.
  const moved = dataRoot(join(openDataRoot(t).root, 'moved'));
  renameSync(data.root, moved.root);
  assert.deepEqual(await recover(moved), RECOVERED);
  moved.openedWith(moved.organization().secret);
  assert.equal(moved.organization().keyEpoch, 5);
});

test('a recovery leaves a rotation alone that ends while it begins', async (t) => {
  const data = await openInterruptedRoot(t);
  const { readFile } = promises;
  const mocked = t.mock.method(promises, 'readFile', async (path: string) => {
    const bytes = await readFile(path);
    if (path.endsWith(JOURNAL)) rmSync(path);
    return bytes;
  });
  syncBuiltinESMExports();
  const recovery = await recover(data);
  mocked.mock.restore();
  syncBuiltinESMExports();
  assert.deepEqual(recovery, { recovered: false });
});

test('a failing disk costs neither the old state nor the new one', async (t) => {
  const original = await openFilledRoot(t);
  rmSync(join(original.root, 'wovent-owner-node'), { recursive: true });
  const before = original.snapshot();
  const outcomes = { old: 0, new: 0 };
  let [left, full] = [0, ''];
  const unwatch = watchDisk((path, flags) => {
    // The file that finds no room now will not find it later either.
    const file = flags === 'wx' ? String(path).replace(/[\w-]{36}\.rekey-tmp$/, '') : '';
    left -= 1;
    if (left === -1) full = file;
    if (left === -1 || (file !== '' && file === full)) throw new Error('The disk is full');
  });
  t.after(unwatch);

  for (let count = 0; left <= 0; count += 1) {
    const data = openDataRoot(t);
    cpSync(original.root, data.root, { recursive: true });
    [left, full] = [count, ''];
    const error = await revoke(data).then(() => null, messageOf);
    assert.deepEqual(await listPendingOrgKeyRotations(data.root), [], `${count}: ${error}`);
    data.openedWith(data.organization().secret);
    if (error === null) {
      assert.equal(data.organization().keyEpoch, 6);
      outcomes.new += 1;
    } else {
      const kept = [...data.snapshot()].filter(([path]) => !path.includes('/stage-'));
      assert.deepEqual(new Map(kept), before, `${count}: ${error}`);
      outcomes.old += 1;
    }
  }
  assert(outcomes.old > 20 && outcomes.new > 0);
});

test('after a power cut at any moment a whole state is within reach', async (t) => {
  const data = await openFilledRoot(t);
  // Then the first file that is replaced lies in another folder than the journal's.
  for (const name of ['wovent-owner-node', `${CLUB}.json`]) {
    rmSync(join(data.root, name), { recursive: true });
  }
  const moments: DataRoot[] = [];
  const keepMoment = (): void => {
    const left = openDataRoot(t);
    leave(left.root);
    moments.push(left);
  };
  const leave = await watchFlushes(t, data.root, keepMoment);
  await revoke(data);
  keepMoment();
  const outcomes = { old: 0, recovered: 0, new: 0 };
  for (const left of moments) {
    outcomes.recovered += Number((await recover(left)).recovered);
    left.openedWith(left.organization().secret);
    outcomes[left.organization().keyEpoch === 6 ? 'new' : 'old'] += 1;
  }
  assert.equal(moments.at(-1)?.organization().keyEpoch, 6);
  assert(outcomes.recovered > 5 && outcomes.old > outcomes.recovered && outcomes.new > 0);
});

test('a recovery flushes what an earlier one has brought back and could not flush', async (t) => {
  const data = await openInterruptedRoot(t);
  const room = `${CLUB}.json`;
  const contentOf = ({ root }: DataRoot) => readFileSync(join(root, room), 'utf8');
  const before = contentOf(data);
  const { stage } = data.read(JOURNAL);
  cpSync(join(String(stage), 'new-0000.bin'), join(data.root, room));

  let fails = true;
  const leave = await watchFlushes(t, data.root, (path) => {
    if (!fails || path !== data.root || contentOf(data) !== before) return;
    fails = false;
    throw new Error('The disk fails');
  });
  await assert.rejects(recover(data), /The disk fails/);
  assert.deepEqual(await recover(data), RECOVERED);
  const left = openDataRoot(t);
  leave(left.root);
  assert.equal(contentOf(left), before);
});

const DYING = fileURLToPath(new URL('../support/dying-process.js', import.meta.url));

/** Runs a program that is killed after so many changes to the disk; false when it was done before. */
async function dies(action: string, root: string, changes: number): Promise<boolean> {
  const args = [DYING, action, root, CLUB, BEN, String(changes)];
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'ignore', 'inherit'] });
  const [status, signal] = (await once(child, 'exit')) as [number | null, string | null];
  assert.equal(signal === 'SIGKILL' || status === 0, true, `status ${status}`);
  return signal === 'SIGKILL';
}

/** Calls `attempt` with 0, 1, 2 … until it says that there is no more, several at a time. */
async function exhaust(attempt: (count: number) => Promise<boolean>): Promise<void> {
  let [next, end] = [0, Number.POSITIVE_INFINITY];
  const worker = async () => {
    while (next < end) {
      const count = next;
      next += 1;
      if (!(await attempt(count))) end = Math.min(end, count);
    }
  };
  await Promise.all(Array.from({ length: 4 }, worker));
}

test('killed at any moment, also while it recovers, it leaves a whole state within reach', async (t) => {
  const parent = mkdtempSync(join(tmpdir(), 'wovent-killed-'));
  t.after(() => rmSync(parent, { recursive: true, force: true }));
  const original = await openFilledRoot(t);
  // A process for each moment: two files are enough to stop between them.
  for (const name of ['wovent-owner-node', 'documents']) {
    rmSync(join(original.root, name), { recursive: true });
  }
  const before = original.snapshot();
  const outcomes = { old: 0, recovered: 0, new: 0 };

  await exhaust(async (changes) => {
    const root = join(parent, String(changes));
    cpSync(original.root, root, { recursive: true });
    const data = dataRoot(root);
    const killed = await dies('revoke', root, changes);
    if ((await listPendingOrgKeyRotations(root)).length > 0) {
      outcomes.recovered += 1;
      await dies('recover', root, outcomes.recovered);
      await recover(data);
    }
    data.openedWith(data.organization().secret);
    if (data.organization().keyEpoch === 5) {
      outcomes.old += 1;
      // The files that were put aside may be left, since the next start clears them away.
      const left = [...data.snapshot()].filter(([path]) => !path.includes('/stage-'));
      assert.deepEqual(new Map(left), before, `killed after ${changes} changes`);
      await revoke(data);
      data.openedWith(data.organization().secret);
    } else {
      outcomes.new += 1;
    }
    return killed;
  });
  assert(outcomes.recovered > 5 && outcomes.old > outcomes.recovered && outcomes.new > 0);
});
