import assert from 'node:assert/strict';
import { once } from 'node:events';
import { PassThrough, Readable } from 'node:stream';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import {
  LONGEST_SILENCE_MS,
  parseBody,
  readBody,
  readBodyParts,
} from '../../node-runtime/common/http.js';

test('an upload may be slow, but one whose sender has fallen silent is given up', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const [slow, silent] = [new PassThrough(), new PassThrough()];
  const whole = readBody(slow);
  const lost = assert.rejects(readBody(silent), { message: 'Request aborted' });
  for (const part of ['s', 'l', 'o', 'w']) {
    const arrived = once(slow, 'data');
    slow.write(part);
    await arrived;
    t.mock.timers.tick(LONGEST_SILENCE_MS - 1);
  }
  await lost;
  slow.end();
  assert.equal(String(await whole), 'slow');
});

test('nobody waits for the body of a sender who has left already', async () => {
  const request = new PassThrough();
  request.destroy();
  await once(request, 'close');
  await assert.rejects(readBody(request), { message: 'Request aborted' });
});

test('a body that comes byte by byte takes no more memory than another', async () => {
  const body = Array.from({ length: 20_000 }, (_, place) => place % 251);
  const bytes = Readable.from(body.map((byte) => Buffer.from([byte])));
  const parts = await readBodyParts(bytes, body.length, 'Too long');
  assert.ok(parts.length < 500, `${parts.length} parts`);
  assert.deepEqual(Buffer.concat(parts), Buffer.from(body));
});

test('between the parts of a body that comes fast, others have their turn', async () => {
  const parts = 50;
  const request = new PassThrough({ highWaterMark: parts });
  for (let count = 0; count < parts; count += 1) request.write('x');
  request.end();
  const body = readBody(request);
  const arrived: unknown[] = [];
  request.on('data', (part) => arrived.push(part));
  while (arrived.length < parts) {
    const before = arrived.length;
    await setImmediate();
    assert.ok(arrived.length - before <= 2, `${arrived.length - before} at once`);
  }
  assert.equal((await body).length, parts);
});

test('what is nested deeper than anything that a page sends is no JSON', () => {
  const nested = (levels: number, core = '') => '['.repeat(levels) + core + ']'.repeat(levels);
  const parse = (text: string) => JSON.stringify(parseBody(Buffer.from(text)));
  const brackets = JSON.stringify(`"${'['.repeat(500)}\\"{`);
  for (const text of [
    nested(90, `${brackets},{"a":${brackets}}`),
    `[${nested(90)},${nested(90)}]`,
  ]) {
    assert.equal(parse(text), text);
  }
  for (const text of [nested(101), `{"\\\\":${nested(101)}}`, '["', '["\\"', '']) {
    assert.equal(parse(text), undefined);
  }
});
