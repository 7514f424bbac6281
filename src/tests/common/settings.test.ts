import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { test } from 'node:test';
import { createOwnerLocalRule } from '../../node-runtime/common/http.js';
import { readSetting } from '../../node-runtime/common/settings.js';
import { SETTINGS_PAGE, withSettingsTable } from '../../tools/settings-table.js';

test('an empty variable is an unset one, and switches need exactly 1', () => {
  assert.equal(readSetting('PORT', {}), 4173);
  assert.equal(readSetting('HOST', { HOST: '' }), '127.0.0.1');
  assert.equal(readSetting('WOVENT_GATEWAY_MODE', { WOVENT_GATEWAY_MODE: 'true' }), false);
  assert.equal(readSetting('WOVENT_GATEWAY_MODE', { WOVENT_GATEWAY_MODE: '1' }), true);
});

test('only a request made on the node’s own machine counts as the owner’s', () => {
  const asked = (
    headers: Record<string, string>,
    remoteAddress = '127.0.0.1',
    host = '127.0.0.1',
    environment = {},
  ) =>
    createOwnerLocalRule(host, environment).localOwnerRequest({
      headers,
      socket: { remoteAddress },
    });
  assert.equal(asked({ host: 'localhost:4177' }), true);
  assert.equal(asked({ host: '[::1]:4173' }, '::1', 'localhost'), true);
  assert.equal(asked({ host: 'localhost' }), false);
  assert.equal(asked({ host: 'localhost:4177', 'x-forwarded-for': '10.0.0.1' }), false);
  // Some gateways add only this header and pass on a `Host` that the caller chose.
  assert.equal(asked({ host: 'localhost:4177', 'x-forwarded-proto': 'https' }), false);
  assert.equal(asked({ host: 'localhost:4177' }, '10.0.0.1'), false);
  assert.equal(asked({ host: 'localhost:4177' }, '127.0.0.1', '0.0.0.0'), false);
  assert.equal(
    asked({ host: 'localhost:4177' }, '127.0.0.1', '127.0.0.1', { WOVENT_GATEWAY_MODE: '1' }),
    false,
  );
});

test('the documentation shows the settings as they are', (context) => {
  if (!existsSync(SETTINGS_PAGE)) return context.skip('installed without its documentation');
  const text = readFileSync(SETTINGS_PAGE, 'utf8');
  assert.equal(text, withSettingsTable(text), 'run: node dist/tools/write-settings-table.js');
});
