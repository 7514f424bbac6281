import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { oncePerCause } from '../../node-runtime/common/log.js';
import { DAY_MS } from '../../node-runtime/common/time.js';

test('a line names the damaged file that it is about', () => {
  const lines: string[] = [];
  const note = oncePerCause((line) => lines.push(line));
  const path = '/data/schedules.json';
  note('Briefings:', Object.assign(new Error('Unexpected end of JSON input'), { path }));
  note(
    'Briefings:',
    Object.assign(new Error(`EACCES: permission denied, open '${path}'`), { path }),
  );
  assert.deepEqual(lines, [
    `Briefings: ${path}: Unexpected end of JSON input`,
    `Briefings: EACCES: permission denied, open '${path}'`,
  ]);
});

test('each cause is logged once a day, however many ways it shows, and never without end', () => {
  const lines: string[] = [];
  const clock = { now: 0 };
  const note = oncePerCause(
    (line) => lines.push(line),
    () => clock.now,
  );
  const full = (name: string) =>
    Object.assign(new Error(`ENOSPC: no space left on device, open '${name}'`), { code: 'ENOSPC' });
  const fail = (): void => {
    note('Briefings of the club:', full('a.tmp'));
    note('Monitoring of the choir:', full('b.tmp'));
    note(
      'Monitoring of the club:',
      new Error(`Room ${randomUUID()} is damaged at ${Math.random()}`),
    );
    note('Monitoring of the choir:', new Error('Room is damaged'));
  };
  for (let minutes = 0; minutes < 100; minutes += 1) fail();
  assert.equal(lines.length, 3);
  assert.match(lines[0] ?? '', /^Briefings of the club: ENOSPC: no space/);
  clock.now += DAY_MS;
  fail();
  assert.equal(lines.length, 6);

  for (let place = 0; place < 5000; place += 1) {
    note('Monitoring:', new Error('x'.repeat(place)));
  }
  assert.ok(lines.length < 300);
});
