import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { MEDIUM_AT_ONCE, readInTurn } from '../../node-runtime/common/large-files.js';
import { until } from '../support/until.js';

test('of large files one is read at a time, of medium ones a few, and small ones wait for none', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'wovent-large-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const events: string[] = [];
  const finish = new Map<string, () => void>();
  const read = (name: string, bytes: number): Promise<void> => {
    const path = join(folder, name);
    writeFileSync(path, '');
    truncateSync(path, bytes);
    return readInTurn(path, async () => {
      events.push(`${name} begins`);
      await new Promise<void>((resolve) => finish.set(name, resolve));
      events.push(`${name} ends`);
    });
  };
  const large = [read('first', 40_000_000), read('second', 40_000_000)];
  const names = Array.from({ length: MEDIUM_AT_ONCE + 1 }, (_, place) => `medium ${place}`);
  const medium = names.map((name) => read(name, 20_000_000));
  const begun = () => names.filter((name) => finish.has(name));
  await until(() => finish.has('first') && begun().length === MEDIUM_AT_ONCE);
  const small = read('small', 1000);
  await until(() => finish.has('small'));
  finish.get('small')?.();
  await small;
  const next = names.find((name) => !finish.has(name)) ?? '';
  finish.get(begun()[0] ?? '')?.();
  await until(() => finish.has(next));
  for (const name of names) finish.get(name)?.();
  await Promise.all(medium);
  finish.get('first')?.();
  await until(() => finish.has('second'));
  finish.get('second')?.();
  await Promise.all(large);
  const order = events.filter((event) => /^(?:first|second)/.test(event));
  assert.deepEqual(order, ['first begins', 'first ends', 'second begins', 'second ends']);
});
