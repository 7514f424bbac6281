import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDeviceMembers } from '../../../public/workspace/device-members.js';

test('who doesn’t want to hear of a lost organization hears no more of it after other copies are removed', () => {
  const stored = new Map<string, string>();
  const members = createDeviceMembers({
    getItem: (key) => stored.get(key) ?? null,
    setItem: (key, value) => void stored.set(key, value),
  });
  const anna = { id: 'anna', email: 'anna@example.org' };
  members.note(anna, ['family']);
  members.dismiss(anna, 'lost');
  members.forget(['family']);
  assert.equal(members.isDismissed(anna, 'lost'), true);
  members.forget(['lost']);
  assert.deepEqual([...stored.values()], ['{}']);
});
