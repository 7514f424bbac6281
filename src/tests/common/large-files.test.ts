import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readInTurn } from '../../node-runtime/common/large-files.js';
import { until } from '../support/until.js';

test('of large files one is read at a time, and small ones don’t wait for it', async (t) => {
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
  const small = read('small', 1000);
  await until(() => finish.has('first') && finish.has('small'));
  finish.get('small')?.();
  await small;
  finish.get('first')?.();
  await until(() => finish.has('second'));
  finish.get('second')?.();
  await Promise.all(large);
  const order = events.filter((event) => !event.startsWith('small'));
  assert.deepEqual(order, ['first begins', 'first ends', 'second begins', 'second ends']);
});
