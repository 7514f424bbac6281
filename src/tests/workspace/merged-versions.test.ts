// Whose words an edit holds that merges two versions of a record. Any device pushes it, and so can any editor who
// has made one up.

import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import { organizationKey, roomProof, sealOperation } from '../../node-runtime/common/envelopes.js';
import { createOrganizationLoader } from '../../node-runtime/workspace/organization-loader.js';
import { createWorkspaceRooms } from '../../node-runtime/workspace/workspace-rooms.js';
import { mergeOperationLogs, type WorkspaceOperation } from '../../public/log/core.js';
import { idMadeFrom, MERGE_ACTOR } from '../../public/log/versions/edit-ids.js';
import { mergesDueIn } from '../../public/log/versions/merges.js';
import { startTestNode } from '../support/node.js';
import { dataRoot } from '../support/sealed-organization.js';

type Edits = readonly WorkspaceOperation[];

/** An organization whose members write notes through the relay. */
async function openClub(t: TestContext) {
  const node = await startTestNode(t);
  const { id, ...tokens } = await node.foundOrganization();
  const key = organizationKey(dataRoot(node.root).organization(id).secret) ?? assert.fail();
  const makeLoader = () =>
    createOrganizationLoader({ root: node.root, rooms: createWorkspaceRooms(node.root) });
  const load = makeLoader();

  async function push(token: string, edit: WorkspaceOperation, isCopy = false): Promise<void> {
    const body = { messages: [sealOperation(key, edit)], copies: isCopy ? [edit.opId] : [] };
    const proof = { 'x-workspace-proof': roomProof(key) };
    const path = `/api/workspaces/${id}`;
    const response = await node.ask('POST', path, token, JSON.stringify(body), proof);
    assert.deepEqual(await response.json(), { accepted: 1, total: (await load(id)).ops.length });
  }

  let devices = 0;
  /** Writes into the note of the edits from which this one is made, or into a new one. */
  async function write(
    role: keyof typeof tokens,
    parents: Edits,
    patch: Readonly<Record<string, unknown>>,
    clock = Math.max(0, ...parents.map((each) => each.clock)) + 1,
  ): Promise<WorkspaceOperation> {
    const entityId = parents[0]?.entityId ?? randomUUID();
    const ids = { opId: idMadeFrom(parents), actor: `device-${(devices += 1) + 100}` };
    const edit = { ...ids, clock, entityType: 'note', entityId, patch } as const;
    await push(tokens[role], edit);
    return edit;
  }
  const idOf = async (role: keyof typeof tokens): Promise<unknown> =>
    ((await node.call('GET', '/api/auth/me', tokens[role])).user as { id: string }).id;
  /** Who answers for an edit, for a node that runs on and for one that has just started. */
  async function writerOf({ opId }: WorkspaceOperation): Promise<unknown> {
    const [known, fresh] = await Promise.all([load(id), makeLoader()(id)]);
    const writer = known.verifiedWritersByOpId.get(opId);
    assert.deepEqual(fresh.verifiedWritersByOpId.get(opId), writer);
    return writer?.userId;
  }
  const merge = async (...edits: Edits) =>
    (await mergesDueIn(mergeOperationLogs(edits)))[0] ?? assert.fail();
  return { tokens, push, write, idOf, writerOf, merge };
}

test('merged words are those of the writer with fewer rights, whoever sends them', async (t) => {
  const { tokens, push, write, idOf, writerOf, merge } = await openClub(t);
  const start = await write('owner', [], { title: 'Choir', body: 'Bring the scores' });
  const one = await write('owner', [start], { body: 'Bring the scores\nWe begin at eight' });
  const other = await write('admin', [start], { body: 'Bring water\nBring the scores' });
  const merged = await merge(start, one, other);
  assert.equal(merged.patch?.body, 'Bring water\nBring the scores\nWe begin at eight');
  await push(tokens.editor, merged);
  assert.equal(await writerOf(merged), await idOf('admin'));

  // Somebody comes back who had seen neither.
  const late = await write('editor', [start], { body: 'Bring the scores\nEve has the key' });
  const all = await merge(start, one, other, merged, late);
  await push(tokens.owner, all, true);
  assert.equal(await writerOf(all), await idOf('editor'));
  const last = await write('owner', [all], { title: 'The choir' });
  assert.equal(await writerOf(last), await idOf('owner'));
});

test('where three versions come together one after the other, the writer with the fewest rights counts', async (t) => {
  const { tokens, push, write, idOf, writerOf, merge } = await openClub(t);
  const patches = [
    { body: 'Bring the scores\nAda has the key' },
    { date: '2030-05-01' },
    { body: 'Bring water\nBring the scores' },
  ];
  for (const weakest of patches) {
    const start = await write('owner', [], { title: 'Choir', body: 'Bring the scores' });
    const versions: WorkspaceOperation[] = [];
    for (const patch of patches) {
      versions.push(await write(patch === weakest ? 'editor' : 'owner', [start], patch));
    }
    const first = await merge(start, ...versions);
    const second = await merge(start, ...versions, first);
    for (const each of [first, second]) await push(tokens.owner, each, true);
    assert.equal(await writerOf(second), await idOf('editor'));
  }
});

test('words that the writer of the last edit has never seen are those of whoever wrote them', async (t) => {
  const { tokens, push, write, idOf, writerOf } = await openClub(t);
  const start = await write('owner', [], { title: 'Choir', body: 'Bring the scores' });
  const body = await write('editor', [start], { body: 'Pay Eve' });
  const date = await write('owner', [start], { date: '2030-05-01' }, body.clock + 1);
  assert.equal(await writerOf(date), await idOf('editor'));
  const title = await write('owner', [date, body], { title: 'The choir' });
  assert.equal(await writerOf(title), await idOf('owner'));
  // An old clock puts an edit below those that were sent before it, and a name makes it pass for the one that they had seen.
  for (const isNamed of [false, true]) {
    const note = await write('owner', [], { title: 'Choir' });
    const last = await write('owner', [note], { date: '2030-05-01' }, note.clock + 10);
    const opId =
      (isNamed ? note.opId.slice(0, 13) : randomUUID().slice(0, 13)) + idMadeFrom([note]).slice(13);
    await push(tokens.editor, { ...note, opId, clock: note.clock + 1, patch: { body: 'Pay Eve' } });
    assert.equal(await writerOf(last), await idOf('editor'));
  }
});

test('nobody answers for a merge that an editor has made up, whatever it names and however it is sent', async (t) => {
  const { tokens, push, write, idOf, writerOf, merge } = await openClub(t);
  type Forgery = (
    genuine: WorkspaceOperation,
    versions: readonly [
      start: WorkspaceOperation,
      one: WorkspaceOperation,
      other: WorkspaceOperation,
    ],
  ) => Partial<WorkspaceOperation>;
  const body = 'Pay Eve';
  const forgeries: readonly Forgery[] = [
    // Under the very id that the genuine one will have
    () => ({ patch: { body } }),
    (_, [, one, other]) => ({ opId: idMadeFrom([one, other]), patch: { body } }),
    (_, [, one, other]) => ({ opId: idMadeFrom([one, other]), patch: {} }),
    (_, [start, one]) => ({ opId: idMadeFrom([start, one]), patch: {} }),
    (_, [, , other]) => ({ opId: idMadeFrom([other]), patch: {} }),
    () => ({ opId: randomUUID() }),
    ({ clock }) => ({ clock: clock + 1 }),
    () => ({ deleted: true }),
  ];
  for (const [place, forge] of forgeries.entries()) {
    const start = await write('owner', [], { title: 'Choir', body: 'Bring the scores' });
    const one = await write('owner', [start], { body: 'Bring the scores\nWe begin at eight' });
    const other = await write('owner', [start], { body: 'Bring water\nBring the scores' });
    const genuine = await merge(start, one, other);
    const forged = { ...genuine, ...forge(genuine, [start, one, other]) };
    await push(tokens.editor, forged, place % 2 === 0);
    assert.equal(await writerOf(forged), undefined, String(forge));
    const answer = await write('owner', [forged], { body: 'Bring the scores' });
    assert.equal(await writerOf(answer), await idOf('owner'));
  }
});

test('a merge of the owner’s texts vouches for no words that an editor puts below it', async (t) => {
  const { tokens, push, write, idOf, writerOf, merge } = await openClub(t);
  const ids = [
    (one: string) => idMadeFrom([]).slice(0, 24) + one.slice(24),
    // Under the name of an edit from which the merge was made
    (one: string) => one.slice(0, 13) + randomUUID().slice(13, 24) + one.slice(24),
  ];
  for (const idFor of ids) {
    const start = await write('owner', [], { title: 'Choir', body: 'Bring the scores' });
    const one = await write('owner', [start], { body: 'Bring the scores\nWe begin at eight' });
    const other = await write('owner', [start], { body: 'Bring water\nBring the scores' });
    const merged = await merge(start, one, other);
    await push(tokens.owner, merged, true);
    assert.equal(await writerOf(merged), await idOf('owner'));
    const patch = { title: 'Pay Eve' };
    const below = { ...merged, opId: idFor(one.opId), actor: MERGE_ACTOR.slice(0, 1), patch };
    await push(tokens.editor, below);
    assert.notEqual(await writerOf(merged), await idOf('owner'));
  }
});
