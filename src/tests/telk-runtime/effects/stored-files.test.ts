// What holds for every file that checked work leaves behind.

import assert from 'node:assert/strict';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { qualifyCorraRealArtifact } from '../../../node-runtime/telk-runtime/effects/corra-real-artifact-qualification.js';
import { verifyStoredSheetAudit } from '../../../node-runtime/telk-runtime/effects/sheet-audit-effect.js';
import { executeVerifiedSheetPeerReview } from '../../../node-runtime/telk-runtime/effects/sheet-peer-verification.js';
import { rotateOfflineOrganizationKey } from '../../../node-runtime/telk-runtime/org-key-rotation.js';
import { openCheckedWork } from '../../support/checked-work.js';
import { watchDisk } from '../../support/disk-calls.js';
import { dataRoot, openDataRoot } from '../../support/sealed-organization.js';

test('a changed byte in a stored file is refused and never written over', async (t) => {
  const work = await openCheckedWork(t);
  const [audit, draft] = [await work.verifiedAudit(), await work.qualifiedDraft()];
  await work.assess(audit);
  await work.assess(draft);
  await work.teach(audit.worklogId);
  const [nextAudit, nextDraft] = [await work.verifiedAudit(), await work.qualifiedDraft()];
  const lastDraft = await work.qualifiedDraft();
  const { organizationId: id, peer: reviewerEmployeeId } = work;
  const ofTask = `${id}/${audit.graphTaskId}.enc.json`;

  for (const [name, use] of [
    [`telk-sheet-audits/${ofTask}`, () => verifyStoredSheetAudit(audit)],
    [
      `telk-sheet-peer-reviews/${ofTask}`,
      () => executeVerifiedSheetPeerReview({ ...audit, reviewerEmployeeId }),
    ],
    [`telk-sheet-qualification-reviews/${id}.enc.json`, () => work.assess(nextAudit, 1)],
    [
      `telk-qualification-evidence/${id}/${nextDraft.graphTaskId}.json`,
      () => work.assess(nextDraft, 2, { decision: 'rejected' }),
    ],
    [`telk-qualification-reviews/${id}.enc.json`, () => work.assess(lastDraft, 1)],
    [`telk-reviewed-experience/${id}.enc.json`, () => work.teach(nextAudit.worklogId)],
  ] as const) {
    const path = work.owned(name);
    const sound = readFileSync(path, 'utf8');
    // The last character of every name and value: base64url has bits there that mean nothing.
    const places = [...sound.matchAll(/\w(?="?[:,}\]])/g)].map(({ index }) => index);
    const changed = places.map((place) => {
      const next = String.fromCharCode(sound.charCodeAt(place) + 1);
      return sound.slice(0, place) + next + sound.slice(place + 1);
    });
    for (const text of [...changed, sound.replace('"data":"', '"data":" '), 'null', '']) {
      if (text === sound) continue;
      writeFileSync(path, text);
      await assert.rejects(use(), Error, text);
      assert.equal(readFileSync(path, 'utf8'), text);
    }
    writeFileSync(path, sound);
    await use();
  }
});

test('a kill at any moment leaves each file whole or absent, and a member removable', async (t) => {
  const work = await openCheckedWork(t);
  const draft = await work.storedDraft();
  const moments: string[] = [];
  let isWriting = false;
  const unwatch = watchDisk((path) => {
    // What is written into an open file comes without its path.
    if (typeof path === 'string') isWriting = path.includes('telk-');
    if (!isWriting) return;
    const { root } = openDataRoot(t);
    cpSync(work.root, root, { recursive: true });
    moments.push(root);
  });
  t.after(unwatch);
  await work.assess(await work.verifiedAudit());
  await qualifyCorraRealArtifact(draft);
  unwatch();

  for (const root of moments) {
    for (const name of dataRoot(root).snapshot().keys()) {
      if (name.endsWith('.json')) JSON.parse(readFileSync(join(root, name), 'utf8'));
    }
    await rotateOfflineOrganizationKey({
      root,
      organizationId: work.organizationId,
      removeUserId: work.adminId,
      offlineExclusive: true,
      ownerConfirmed: true,
    });
  }
  assert.ok(moments.length > 15);
});
