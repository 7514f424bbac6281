import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { INSTALLATION_ROOT } from '../../node-runtime/common/installation.js';
import { REFUSAL_CODES } from '../../public/common/refusal-codes.js';

// A page's advice is typed by these codes. One that no refusal has any more would leave it without effect.
test('the node gives refusals of every code', () => {
  const folder = join(INSTALLATION_ROOT, 'node-runtime');
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  const modules = names.filter((name) => name.endsWith('.js'));
  const node = modules.map((name) => readFileSync(join(folder, name), 'utf8')).join('\n');
  assert.deepEqual(
    REFUSAL_CODES.filter((code) => !node.includes(`'${code}'`)),
    [],
  );
});
