import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isFeatureOrganization,
  readFeatureOrganization,
  unguardedEntries,
} from '../../public/common/feature-organizations.js';

test('an organization with its own features is recognized by id and exact name, and never when none is configured', () => {
  const troop = { id: '5c1f6a52-8c0e-4a57-9d1c-0f3b8f6f2a10', name: 'River Troop' };
  const configured = readFeatureOrganization(troop);
  assert.equal(isFeatureOrganization(configured, troop), true);
  assert.equal(isFeatureOrganization(configured, { ...troop, name: 'River troop' }), false);
  for (const entry of [undefined, null, {}, [], { id: troop.id }, { id: '', name: '' }]) {
    const unset = readFeatureOrganization(entry);
    for (const organization of [troop, { id: '', name: '' }, {}, null, undefined]) {
      assert.equal(isFeatureOrganization(unset, organization), false, JSON.stringify(entry));
    }
  }
});

test('a half-configured organization whose answers would go unguarded is reported', () => {
  const [none, id, name, both] = [{}, { id: 'a' }, { name: 'b' }, { id: 'a', name: 'b' }].map(
    readFeatureOrganization,
  );
  assert.deepEqual(
    [none, id, name, both].map((entry) => unguardedEntries(entry, entry)),
    [[], ['soapClient', 'scoutGroup'], ['soapClient'], []],
  );
});
