import assert from 'node:assert/strict';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { takeUpload, UPLOADS_AT_ONCE } from '../../node-runtime/common/http.js';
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

  // Whoever leaves while they wait doesn't keep their place.
  requests.get('left')?.destroy();
  end('a2');
  await assert.rejects(own[UPLOADS_AT_ONCE] ?? other, { status: 400, message: 'Request aborted' });
  await until(() => finish.has('last'));
  assert.equal(begun.at(-1), 'last');
  for (const name of begun) end(name);
  await Promise.all([other, ...own.toSpliced(UPLOADS_AT_ONCE, 1)]);
});
