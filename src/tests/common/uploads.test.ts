import assert from 'node:assert/strict';
import { once } from 'node:events';
import { PassThrough, Readable } from 'node:stream';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import {
  LONGEST_SILENCE_MS,
  readBody,
  readBodyParts,
  takeUpload,
  UPLOADS_AT_ONCE,
} from '../../node-runtime/common/http.js';
import { until } from '../support/until.js';

test('of each person a few uploads are taken at once, and the rest as these end', async () => {
  const begun: string[] = [];
  const finish = new Map<string, () => void>();
  const requests = new Map<string, PassThrough>();
  const send = async (person: string, name: string): Promise<void> => {
    const request = new PassThrough();
    requests.set(name, request);
    await takeUpload(request, person, async () => {
      begun.push(name);
      await new Promise<void>((resolve) => finish.set(name, resolve));
    });
  };
  const end = (name: string) => finish.get(name)?.();

  const names = Array.from({ length: UPLOADS_AT_ONCE }, (_, place) => `a${place}`);
  const own = [...names, 'left', 'last'].map((name) => send('Ada', name));
  const other = send('Ben', 'b1');
  await until(() => finish.has('b1'));
  assert.deepEqual(begun, [...names, 'b1']);

  // Whoever leaves while they wait is forgotten at once, and not when their turn would have come.
  requests.get('left')?.destroy();
  await assert.rejects(own[UPLOADS_AT_ONCE] ?? other, { message: 'Request aborted' });
  end('a2');
  await until(() => finish.has('last'));
  assert.equal(begun.at(-1), 'last');
  for (const name of begun) end(name);
  await Promise.all([other, ...own.toSpliced(UPLOADS_AT_ONCE, 1)]);
});

test('an upload may be slow, but one whose sender has fallen silent gives up its place', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const uploads = Array.from({ length: UPLOADS_AT_ONCE + 1 }, () => {
    const request = new PassThrough();
    return { request, body: takeUpload(request, 'Cleo', () => readBody(request)) };
  });
  // Each begins to read a moment after it was taken.
  await setImmediate();
  const [slow, ...others] = uploads;
  const last = others.pop();
  assert.ok(slow && last);
  last.request.end('whole');
  const lost = Promise.allSettled(others.map(({ body }) => body));
  for (const part of ['s', 'l', 'o', 'w']) {
    const arrived = once(slow.request, 'data');
    slow.request.write(part);
    await arrived;
    t.mock.timers.tick(LONGEST_SILENCE_MS - 1);
  }
  for (const result of await lost) assert.equal(result.status, 'rejected');
  assert.equal(String(await last.body), 'whole');
  slow.request.end();
  assert.equal(String(await slow.body), 'slow');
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
