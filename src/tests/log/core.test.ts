import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  ENTITY_TYPES,
  getRecord,
  itemsByType,
  type MaterializedRecord,
  materialize,
  mergeOperationLogs,
  newOperation,
  nextLogicalClock,
  validOperation,
  type WorkspaceOperation,
} from '../../public/log/core.js';
import { makeRandom } from '../../tools/bench/sample-log.js';

type Log = WorkspaceOperation[];

let written = 0;
/** A valid operation, except for what a test changes in it. */
function operation(changes: Readonly<Record<string, unknown>> = {}): WorkspaceOperation {
  written += 1;
  const base = { opId: `op-${written}`, actor: 'a', clock: 1, entityType: 'task', entityId: 't' };
  const change = 'deleted' in changes ? {} : { patch: {} };
  return { ...base, ...change, ...changes } as unknown as WorkspaceOperation;
}

/** The rules written down once more in the plainest way: everything is done anew for each question. */
function plainReplay(...logs: readonly Log[]): {
  merged: Log;
  records: Map<string, MaterializedRecord>;
  history: Map<string, Log>;
} {
  const { compare } = new Intl.Collator('en');
  const merged: Log = [];
  for (const operation of logs.flat()) {
    if (validOperation(operation) && !merged.some(({ opId }) => opId === operation.opId)) {
      merged.push(operation);
    }
  }
  merged.sort((a, b) => a.clock - b.clock || compare(a.actor, b.actor) || compare(a.opId, b.opId));
  const records = new Map<string, MaterializedRecord>();
  const history = new Map<string, Log>();
  for (const operation of merged) {
    const { entityType: type, entityId: id, clock: updatedClock, patch } = operation;
    const key = `${type}/${id}`;
    const deleted = Boolean(operation.deleted);
    const values = { ...records.get(key)?.values, ...(deleted ? {} : patch) };
    records.set(key, { id, type, deleted, values, updatedClock });
    history.set(key, [...(history.get(key) ?? []), operation]);
  }
  return { merged, records, history };
}

/** Compares every answer about a log with the plain replay. */
function checkAnswers(log: Log): void {
  const { records, history } = plainReplay(log);
  const answer = materialize(log);
  assert.deepEqual([...answer.records], [...records]);
  assert.deepEqual([...answer.history], [...history]);
  const live = [...records.values()].filter(({ type, deleted }) => type === 'task' && !deleted);
  live.sort((a, b) => b.updatedClock - a.updatedClock || (a.id < b.id ? -1 : 1));
  assert.deepEqual(itemsByType(log, 'task'), live);
  assert.deepEqual(getRecord(log, 'task', 'e1'), records.get('task/e1') ?? null);
  assert.equal(nextLogicalClock(log), 1 + Math.max(0, ...log.map(({ clock }) => clock)));
}

test('an operation counts only when every part of it is in order', () => {
  const long = 'x'.repeat(101);
  const refused: unknown[] = [
    null,
    'text',
    operation({ opId: long }),
    operation({ actor: 7 }),
    operation({ entityId: long }),
    operation({ entityType: 'invoice' }),
    operation({ patch: [] }),
    operation({ patch: null }),
    operation({ deleted: false }),
    ...[0, -1, 1.5, '1', 2 ** 53].map((clock) => operation({ clock })),
  ];
  for (const each of refused) assert.equal(validOperation(each), false, JSON.stringify(each));
  const accepted = [
    ...ENTITY_TYPES.map((entityType) => operation({ entityType })),
    operation({ opId: '', actor: 'x'.repeat(100), clock: 2 ** 53 - 1 }),
    operation({ deleted: true }),
  ];
  for (const each of accepted) assert.equal(validOperation(each), true, JSON.stringify(each));
  const mixed = [...refused, ...accepted] as Log;
  assert.deepEqual(new Set(mergeOperationLogs(mixed)), new Set(accepted));
  assert.equal(materialize(mixed).records.size, ENTITY_TYPES.length);
});

test('an absent log is an empty one', () => {
  for (const log of [undefined, null, []]) {
    assert.deepEqual(mergeOperationLogs(log, log), []);
    assert.deepEqual(materialize(log), { records: new Map(), history: new Map() });
    assert.deepEqual(itemsByType(log, 'task'), []);
    assert.equal(getRecord(log, 'task', 't'), null);
    assert.equal(nextLogicalClock(log), 1);
  }
});

test('a new operation comes after everything in the log', () => {
  const log = [operation({ clock: 41 }), operation({ clock: 7 })];
  const options = { actor: 'device', log, entityType: 'note', entityId: 'n' } as const;
  const { opId, ...change } = newOperation({ ...options, patch: { title: 'Hello' } });
  assert.match(opId, /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/);
  const written = { actor: 'device', clock: 42, entityType: 'note', entityId: 'n' };
  assert.deepEqual(change, { ...written, patch: { title: 'Hello' } });
  const removal = newOperation({ ...options, patch: { title: 'Hello' }, deleted: true });
  assert.deepEqual({ ...removal, opId: '' }, { opId: '', ...written, deleted: true });
  // An invalid operation has used up its clock all the same, if that is a number.
  log.push(operation({ clock: 50, entityType: 'invoice' }), operation({ clock: '99' }));
  assert.equal(nextLogicalClock(log), 51);
  // After the last clock there is none that would be valid.
  log.push(operation({ clock: Number.MAX_SAFE_INTEGER }));
  assert.equal(validOperation(newOperation(options)), true);
});

test('the last writer of a field wins, and a later patch revives a deleted record', () => {
  const log = [
    operation({ clock: 2, actor: 'b', patch: { title: 'from b', tags: ['x'] } }),
    operation({ clock: 2, actor: 'a', patch: { title: 'from a', owner: 'Ada' } }),
    operation({ clock: 1, deleted: true }),
  ];
  const values = { title: 'from b', owner: 'Ada', tags: ['x'] };
  const record = { id: 't', type: 'task', deleted: false, values, updatedClock: 2 };
  assert.deepEqual(getRecord(log, 'task', 't'), record);
  // Any `deleted` that isn't false deletes, and the patch beside it never applies.
  log.push(operation({ clock: 3, deleted: 'yes', patch: { title: 'never' } }));
  assert.deepEqual(getRecord(log, 'task', 't'), { ...record, deleted: true, updatedClock: 3 });
  assert.deepEqual(itemsByType(log, 'task'), []);
  log.push(operation({ clock: 4, patch: { done: true } }));
  const revived = { ...record, values: { ...values, done: true }, updatedClock: 4 };
  assert.deepEqual(itemsByType(log, 'task'), [revived]);
});

test('the first copy of an operation counts, also when a later one differs', () => {
  const mine = operation({ opId: 'same', patch: { title: 'mine' } });
  const theirs = operation({ opId: 'same', patch: { title: 'theirs' }, entityId: 'other' });
  assert.deepEqual(mergeOperationLogs([mine], [theirs]), [mine]);
  assert.deepEqual(mergeOperationLogs(null, [theirs, mine]), [theirs]);
  assert.deepEqual([...materialize([mine, theirs]).records.keys()], ['task/t']);
});

test('field names that reach an object’s prototype are left out', () => {
  const patch = JSON.parse(
    '{"__proto__":{"admin":true},"constructor":1,"prototype":2,"title":"Plain"}',
  ) as Record<string, unknown>;
  const [record] = itemsByType([operation({ patch })], 'task');
  assert.deepEqual(Object.keys(record?.values ?? {}), ['title']);
  assert.equal(record?.values.admin, undefined);
});

test('texts that look the same to the collation still have one order', () => {
  // The same accent, written as one character and as two.
  const one = operation({ opId: 'caf\u00e9', patch: { title: 'one' } });
  const two = operation({ opId: 'cafe\u0301', patch: { title: 'two' } });
  assert.deepEqual(mergeOperationLogs([one, two]), mergeOperationLogs([two, one]));
  // Capitals, digits, signs and accents are where code points and the collation disagree.
  const names = ['a', 'B', 'b', 'é', 'e', 'f', 'Z', 'z', '10', '9', 'a-b', 'a:b', 'ab', 'a1', ''];
  const log = names.map((actor) => operation({ actor }));
  const order = mergeOperationLogs(log).map(({ actor }) => actor);
  assert.deepEqual(order, names.toSorted(new Intl.Collator('en').compare));
});

test('whatever a caller does to an answer or to its log, the next answer is right', () => {
  const log = ['a', 'b', 'c', 'd'].map((title, index) =>
    operation({ clock: index + 1, entityId: `e${index}`, patch: { title, steps: [{ title }] } }),
  );
  const before = structuredClone(itemsByType(log, 'task'));
  for (const record of [...itemsByType(log, 'task'), ...materialize(log).records.values()]) {
    const [step] = record.values.steps as { title: string }[];
    for (const part of [record, record.values, record.values.steps, step]) {
      assert.throws(() => Object.assign(part as object, { title: 'spoiled' }), TypeError);
    }
  }
  for (const history of materialize(log).history.values()) history.length = 0;
  mergeOperationLogs(log).reverse().pop();
  assert.deepEqual(itemsByType(log, 'task'), before);

  const steps: ((log: Log) => unknown)[] = [
    (log) => log.push(operation({ clock: 1, entityId: 'e1', patch: { title: 'early' } })),
    (log) => log.splice(1, 1),
    (log) => log.reverse(),
    (log) => log.splice(2, 1, operation({ clock: 9, entityId: 'e1' })),
    (log) => log.push(operation({ entityType: 'invoice' }), operation({ clock: 3 })),
    (log) => log.pop(),
    (log) => log.unshift(operation({ clock: 5, entityId: 'e7' })),
    (log) => log.splice(0),
    (log) => log.push(operation({ clock: 2, entityId: 'e1' })),
  ];
  for (const step of steps) {
    step(log);
    checkAnswers(log);
  }
});

test('a record with more fields than anybody can look at keeps those written last', () => {
  const junk = (round: number) =>
    Object.fromEntries(
      Array.from({ length: 600 }, (_, index) => [`junk ${round}.${index}`, index]),
    );
  const log: Log = [operation({ clock: 1, patch: { title: 'Paint the fence', owner: 'Anna' } })];
  const fields = () => itemsByType(log, 'task')[0]?.values ?? {};
  for (let clock = 2; clock < 20; clock += 1) {
    log.push(operation({ clock, patch: junk(clock) }));
    if (clock % 3 === 0) assert.equal(Object.keys(fields()).length, 1000);
  }
  log.push(
    operation({ clock: 30, patch: { owner: 'Ben' } }),
    operation({ clock: 1, patch: junk(0) }),
  );
  assert.equal(fields().owner, 'Ben');
  assert.deepEqual(fields(), itemsByType(log.toReversed(), 'task')[0]?.values);
  log.push(operation({ clock: 31, deleted: true }));
  assert.equal(getRecord(log, 'task', 't')?.deleted, true);
});

test('a value nested deeper than any stack does no harm', () => {
  const deep = JSON.parse(`${'['.repeat(100_000)}${']'.repeat(100_000)}`) as unknown;
  assert.equal(itemsByType([operation({ patch: { deep } })], 'task').length, 1);
});

test('devices that edit, go offline and return in any order end with the same records', () => {
  for (let seed = 1; seed <= 60; seed += 1) {
    const random = makeRandom(seed);
    const below = (limit: number): number => Math.floor(random() * limit);
    const devices = Array.from({ length: 2 + below(4) }, (_, index) => ({
      actor: `device-${index}`,
      log: [] as Log,
    }));
    const room: Log = [];
    const sync = (device: { log: Log }): void => {
      room.push(...device.log.filter((operation) => !room.includes(operation)));
      device.log = mergeOperationLogs(device.log, room);
    };
    for (let step = 0; step < 80; step += 1) {
      const device = devices[below(devices.length)];
      if (!device) continue;
      const { actor, log } = device;
      if (below(5) === 0) {
        sync(device);
        checkAnswers(device.log);
        continue;
      }
      const next = newOperation({
        actor,
        log,
        entityType: below(4) === 0 ? 'note' : 'task',
        entityId: `e${below(6)}`,
        patch: { [`field${below(3)}`]: step, list: [step] },
        deleted: below(6) === 0,
      });
      // The three ways in which a log grows.
      if (below(3) === 0) log.push(next);
      else device.log = below(2) === 0 ? [...log, next] : mergeOperationLogs(log, [next]);
      // Answers come at any time, also about a log that its device has just left behind.
      if (below(4) === 0) checkAnswers(below(2) === 0 ? log : device.log);
    }
    for (const device of [...devices, ...devices]) sync(device);
    const { merged, records } = plainReplay(room);
    for (const { log } of devices) {
      assert.deepEqual(log, merged);
      assert.deepEqual(materialize(log).records, records);
    }
  }
});

test('a long log with wide gaps between its clocks is put in order', () => {
  const random = makeRandom(3);
  for (const widest of [50, 2 ** 50]) {
    const log = Array.from({ length: 500 }, () =>
      operation({
        clock: 1 + Math.floor(random() * widest),
        actor: `device-${Math.floor(random() * 5)}`,
        entityId: `e${Math.floor(random() * 40)}`,
        patch: { title: random() },
      }),
    );
    assert.deepEqual(mergeOperationLogs(log), plainReplay(log).merged);
    checkAnswers(log);
  }
});
