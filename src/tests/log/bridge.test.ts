import assert from 'node:assert/strict';
import { test } from 'node:test';
import { makeAppChange, readAppRecords } from '../../public/log/bridge.js';
import { mergeOperationLogs, type WorkspaceOperation } from '../../public/log/core.js';

const change = (log: readonly WorkspaceOperation[], options: object = {}) =>
  makeAppChange({
    actor: 'till',
    log,
    appId: 'shop.till',
    recordType: 'sale',
    recordId: 'a/1',
    ...options,
  });

test('an application keeps, changes, deletes and revives its own records', () => {
  let log: WorkspaceOperation[] = [];
  const save = (options: object) => {
    log = mergeOperationLogs(log, [change(log, options)]);
  };
  const sales = () => readAppRecords(log, 'shop.till', 'sale');
  save({ data: { total: 3 } });
  save({ recordId: 'b', data: { total: 4 } });
  save({ recordType: 'refund', data: { total: 5 } });
  assert.deepEqual(sales(), [
    { id: 'b', data: { total: 4 }, updatedClock: 2 },
    { id: 'a/1', data: { total: 3 }, updatedClock: 1 },
  ]);
  save({ recordId: 'b', deleted: true });
  assert.deepEqual(
    sales().map(({ id }) => id),
    ['a/1'],
  );
  save({ recordId: 'b', data: { total: 6 } });
  assert.deepEqual(sales()[0], { id: 'b', data: { total: 6 }, updatedClock: 5 });

  // It can go on with what it has handed over, and with what it is given.
  const own = { items: ['oar'] };
  save({ recordId: 'c', data: own });
  const items = sales()[0]?.data.items as string[];
  own.items.push('rope');
  items.push('paddle');
  assert.deepEqual(sales()[0]?.data, { items: ['oar'] });
});

test('an application gets to know what is wrong with its record', () => {
  const identifiers = 'Invalid app record identifiers';
  const long = 'x'.repeat(61);
  const nested: unknown = JSON.parse('['.repeat(600) + ']'.repeat(600));
  for (const [options, message] of [
    [{ appId: 'a' }, identifiers],
    [{ appId: '1till' }, identifiers],
    [{ recordType: 'Sale' }, identifiers],
    [{ recordType: `${long}x` }, identifiers],
    [{ recordId: '' }, identifiers],
    [{ recordId: 'x'.repeat(121) }, identifiers],
    [{ data: [] }, 'Data must be an object'],
    [{ data: null, deleted: true }, 'Data must be an object'],
    [{ appId: long, recordId: 'x'.repeat(34) }, 'Combined record identifier is too long'],
    [{ data: { text: 'x'.repeat(17_990) } }, 'Record exceeds prototype size limit'],
    [{ data: { list: nested } }, 'Record exceeds prototype size limit'],
  ] as const) {
    assert.throws(() => change([], options), { message });
  }
  assert.equal(change([], { appId: long, recordId: 'x'.repeat(33) }).entityId.length, 100);
  assert.ok(change([], { data: { text: 'x'.repeat(17_989) } }));
  assert.throws(() => readAppRecords([], 'shop.till', 'Sale'), {
    message: 'Invalid app identifier',
  });
});
