// The rules on what may import what are patterns in .oxlintrc.json, and a pattern that matches nothing
// fails silently. This lints a small tree that breaks each of them.

import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { copyFileSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { INSTALLATION_ROOT } from '../../node-runtime/common/installation.js';
import { openDataRoot } from '../support/sealed-organization.js';

const HOME = join(INSTALLATION_ROOT, '..');
const LINTER = join(HOME, 'node_modules/oxlint/bin/oxlint');

const IMPORTS: readonly (readonly [file: string, imported: string, rule: string | null])[] = [
  ['public/common/a', '../log/core', 'no-restricted-imports'],
  ['public/log/core/a', '../../ui/page', 'no-restricted-imports'],
  ['public/log/core/b', '../../common/text', null],
  ['public/ui/a', '../packs/soap/formula', 'no-restricted-imports'],
  ['public/ui/b', '../log/core', null],
  ['public/vault/a', '../app/editor', 'no-restricted-imports'],
  ['public/vault/b', '../app', 'no-restricted-imports'],
  ['public/vault/c', '../../node-runtime/common/files', 'no-restricted-imports'],
  ['public/app/a', '../vault/page', null],
  ['node-runtime/common/a', '../accounts/auth-service', 'no-restricted-imports'],
  ['node-runtime/common/b', '../../public/log/core', null],
  ['node-runtime/mesh/a', '../../server', 'no-restricted-imports'],
  ['node-runtime/mesh/b', '../../server/core', 'no-restricted-imports'],
  ['node-runtime/mesh/c', '../packs/answer-guards', 'no-restricted-imports'],
  ['node-runtime/mesh/d', '../workforce/features', null],
  ['node-runtime/telk-runtime/org-key-rotation/a', '../../mesh/routes', 'no-restricted-imports'],
  ['node-runtime/telk-runtime/manager/a', '../org-key-rotation', 'no-restricted-imports'],
  ['node-runtime/telk-runtime/manager/b', '../missions/routes', null],
  ['node-runtime/telk-runtime/missions/a', '../manager/routes', 'no-restricted-imports'],
  ['node-runtime/telk-runtime/missions/b', '../effects/skill-result', null],
  ['node-runtime/telk-runtime/effects/shared/a', '../../missions/routes', 'no-restricted-imports'],
  ['node-runtime/telk-runtime/effects/b', '../sheets/formula', null],
  ['node-runtime/telk-runtime/sheets/a', '../effects/skill-result', 'no-restricted-imports'],
  ['node-runtime/telk-runtime/sheets/b', '../work-basis/standing-approval', null],
  ['node-runtime/telk-runtime/work-basis/a', '../sheets/formula', 'no-restricted-imports'],
  ['node-runtime/ai-bridge/a', '../telk-runtime/work-basis/pin', 'no-restricted-imports'],
  ['node-runtime/ai-bridge/b', '../workforce/reasoning', null],
  ['node-runtime/workforce/a', '../packs/answer-guards', 'no-restricted-imports'],
  ['node-runtime/workforce/local-adapter/a', '../../ai-bridge/routes', 'no-restricted-imports'],
  ['node-runtime/workforce/b', '../workspace/room-writer', null],
  ['node-runtime/workspace/a', '../workforce/employees', 'no-restricted-imports'],
  ['node-runtime/workspace/b', '../accounts/auth-service', null],
  ['node-runtime/mesh/one', './other', 'no-cycle'],
  ['node-runtime/mesh/other', './one', 'no-cycle'],
];

test('lint refuses imports from above and circles, also of types', {
  skip: !existsSync(LINTER),
}, (t) => {
  const { root, write } = openDataRoot(t, 'wovent-lint-');
  copyFileSync(join(HOME, '.oxlintrc.json'), join(root, '.oxlintrc.json'));
  for (const [file, imported] of IMPORTS) {
    write(
      `src/${file}.ts`,
      `import type { A as B } from '${imported}.js';\nexport type A = B[];\n`,
    );
  }
  const { status, stdout } = spawnSync(process.execPath, [LINTER, '--format', 'unix'], {
    cwd: root,
    encoding: 'utf8',
  });
  const found = [...stdout.matchAll(/^src\/(.+?)\.ts:.*\(([\w-]+)\)\]$/gm)].map(
    ([, file, rule]) => `${file} ${rule}`,
  );
  const expected = IMPORTS.flatMap(([file, , rule]) => (rule ? [`${file} ${rule}`] : []));
  assert.deepEqual(found.sort(), expected.sort(), stdout);
  assert.equal(status, 1);
});
