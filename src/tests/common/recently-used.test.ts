import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRecentlyUsed } from '../../node-runtime/common/recently-used.js';

test('the values that were unused for longest are dropped when all together exceed the limit', () => {
  const recent = createRecentlyUsed<{ size: number }>(10, ({ size }) => size);
  const kept = (): string => ['a', 'b', 'c', 'd'].filter((key) => recent.get(key)).join('');
  const first = recent.keep('a', { size: 4 });
  recent.keep('b', { size: 3 });
  const growing = recent.keep('c', { size: 3 });
  assert.equal(kept(), 'abc');

  growing.size = 5;
  recent.keep('a', first);
  assert.equal(kept(), 'ac');
  recent.keep('d', { size: 99 });
  assert.equal(kept(), 'd');
});
