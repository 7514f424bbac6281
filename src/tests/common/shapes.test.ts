import assert from 'node:assert/strict';
import { test } from 'node:test';
import { demand } from '../../node-runtime/common/refusal.js';
import { is, type Shape } from '../../public/common/shapes.js';

test('a shape takes what it describes, up to its bounds, and nothing that only resembles it', () => {
  const named = { name: is.text(), age: is.optional(is.integer()) };
  const cases: readonly (readonly [Shape<unknown>, good: unknown[], bad: unknown[]])[] = [
    [is.text({ min: 1, max: 2 }), ['a', 'ab'], ['', 'abc', 1, ['a'], null]],
    [is.text({ pattern: /^a/g }), ['a', 'a'], ['ba']],
    [is.integer({ min: 0, max: 9 }), [0, 9], [-1, 10, 0.5, '1', Number.NaN]],
    [is.integer(), [2 ** 53 - 1], [2 ** 53]],
    [is.number(), [-0.5], [Number.POSITIVE_INFINITY, Number.NaN, '1']],
    [is.oneOf('a', 1), ['a', 1], ['1', undefined]],
    [is.list(is.boolean, { max: 1 }), [[], [true]], [[1], [true, true], { length: 0 }, '']],
    [is.optional(is.boolean), [undefined, false], [null]],
    [is.nullable(is.boolean), [null, false], [undefined]],
    [is.object(named), [{ name: '', more: 1 }], [{}, { name: '', age: null }, null]],
    [is.object({}), [{}], [[], null, 'text']],
    [is.object({ constructor: is.optional(is.text()) }), [{}], [{ constructor: 1 }]],
    [
      is.exact(named),
      [{ name: '' }, { age: 1, name: '' }],
      [{ name: '', toString: 1 }, JSON.parse('{"name":"","__proto__":{}}')],
    ],
  ];
  for (const [shape, good, bad] of cases) {
    assert.deepEqual(
      [...good, ...bad].filter((value) => shape(value)),
      good,
    );
  }
});

test('what is demanded comes back as the very value, or as the caller’s refusal', () => {
  const shape = is.object({ a: is.integer(), b: is.integer() });
  const signed = { b: 2, a: 1, more: 3 };
  assert.equal(demand(shape, signed, 400, 'No'), signed);
  assert.throws(() => demand(shape, {}, 422, 'No'), { status: 422, message: 'No' });
});
