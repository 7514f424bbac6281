import assert from 'node:assert/strict';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { relativeImports } from '../../../node-runtime/packs/maker/wovent-diagnostics/imports.js';
import {
  type DiagnosticReport,
  scanWovent,
} from '../../../node-runtime/packs/maker/wovent-diagnostics.js';
import { folderWith, writeFiles } from '../../support/folders.js';
import { copyInstallation } from '../../support/installation.js';

const codesOf = ({ findings }: DiagnosticReport) => findings.map(({ code }) => code);
const detailsOf = ({ findings }: DiagnosticReport, wanted: string) =>
  findings.filter(({ code }) => code === wanted).map(({ detail }) => detail);

const smallInstallation = (t: TestContext, files: Readonly<Record<string, string>> = {}) =>
  folderWith(t, { 'package.json': '{"type":"module"}', ...files });

test('this installation is found sound', async () => {
  const report = await scanWovent({ environment: {} });
  assert.deepEqual(
    // Sources that were unpacked from an archive have no history.
    report.findings
      .filter(({ code }) => code !== 'NO_LOCAL_GIT_HISTORY')
      .map(({ code, path }) => `${code} ${path}`),
    [
      'IOS_CI_PIPELINE_MISSING mobile-build.yaml',
      'SHARED_WORKSPACE_KEY auth-service.js',
      'PROFESSIONAL_UNVERIFIED occupational-data/role-knowledge-v1.json',
    ],
  );
  const { filesInspected, relativeImportsChecked, assetsChecked } = report.inventory;
  assert.ok(filesInspected > 700 && relativeImportsChecked > 2000 && assetsChecked > 200);
  assert.ok(report.release.nodeScripts.includes('start'));
});

test('a removed module is named, also one that loads late or has a folder of its name', async (t) => {
  const root = await copyInstallation(t);
  const [lazy, app] = ['packs/soap/fernwick-scent-planner.js', 'app.js'];
  for (const file of [lazy, app, '../node-runtime/workforce/ca-compliance.js'])
    await rm(join(root, 'public', file));
  const report = await scanWovent({ root });
  const broken = detailsOf(report, 'BROKEN_LOCAL_IMPORT');
  assert.ok(
    broken.includes('./soap/fernwick-scent-planner.js') && broken.includes('../ca-compliance.js'),
  );
  assert.deepEqual(detailsOf(report, 'OFFLINE_ASSET_MISSING'), [`./${app}`, `./${lazy}`]);
  for (const code of [
    'APP_SHELL_MISSING',
    'PRIVACY_POLICY_MISSING',
    'FEATURE_NOT_WIRED',
    'NO_LOCAL_GIT_HISTORY',
  ]) {
    assert.ok(codesOf(report).includes(code), code);
  }
});

test('imports are read from code, and not from what only looks like it', () => {
  const source = [
    `import './a.js'; // import('./comment.js')`,
    `export { ${'name, '.repeat(60)} } from "../b.js";`,
    `/*\nimport x from './block.js';\n*/`,
    `const glob = '/*', quote = /['\`/]/, half = 1 / 2; await import('./c.js'); const third = 1 / 3;`,
    `const text = \`\nimport y from './text.js'; $\{ { a: await import('./d.js') }.a } import('./e.js')\`;`,
    `import z from 'node:fs'; import('./f.json', { with: {} }); import('./' + name); // */`,
  ].join('\n');
  assert.deepEqual(relativeImports(source), ['./a.js', '../b.js', './c.js', './d.js', './f.json']);
});

test('the report stays small enough for a worklog, and says when it did not see everything', async (t) => {
  const names = Array.from({ length: 300 }, (_, index) => `./packs/a-long-module-name-${index}.js`);
  const broken = "import './missing.js';";
  const root = await smallInstallation(t, {
    'a/data/module.js': names.map((name) => `import '${name}';`).join('\n'),
    'public/sw.js': `const FILES = ['${names.join("', '")}'];`,
    'data/skipped.js': broken,
    'records/skipped.js': broken,
  });
  const scan = () => scanWovent({ root, dataRoot: join(root, 'records') });
  const report = await scan();
  assert.deepEqual(detailsOf(report, 'BROKEN_LOCAL_IMPORT'), [
    ...names.slice(0, 20),
    'Further broken imports not listed: 280',
  ]);
  assert.equal(
    detailsOf(report, 'OFFLINE_ASSET_MISSING').at(-1),
    'Further missing assets not listed: 280',
  );
  // An envelope holds 37,500 bytes, and the worklog has an answer and a receipt besides.
  assert.ok(JSON.stringify(report).length < 30_000);

  assert.ok(!codesOf(report).includes('SCAN_INCOMPLETE'));
  await writeFiles(root, { [`${'d/'.repeat(11)}deep.js`]: '' });
  assert.ok(codesOf(await scan()).includes('SCAN_INCOMPLETE'));
});

test('a missing adapter counts only on the local route, and a missing manifest fails', async (t) => {
  const root = await smallInstallation(t);
  for (const TELK_MODEL_ROUTE of ['', 'professional-service']) {
    const environment = { TELK_MODEL_ROUTE, WOVENT_VESK_ADAPTER: join(root, 'none.py') };
    const codes = codesOf(await scanWovent({ root, environment }));
    assert.equal(codes.includes('VESK_LOCAL_ADAPTER_MISSING'), !TELK_MODEL_ROUTE);
  }
  await assert.rejects(scanWovent({ root: join(root, 'a', 'b') }), /no package manifest/);
});

test("the test run takes the quick checks alone, without the node's environment", async (t) => {
  process.env.TELK_MODEL_API_KEY = 'secret';
  t.after(() => delete process.env.TELK_MODEL_API_KEY);
  const check = (body: string) =>
    `import { test } from 'node:test'; test('fail 7', () => { ${body} });`;
  const root = await smallInstallation(t, { 'tests/wing/slow.test.js': check('throw 1') });
  const run = async (body?: string) => {
    if (body) await writeFiles(root, { 'tests/quick.test.js': check(body) });
    const report = await scanWovent({ root, runTests: true });
    const { tests } = report;
    assert.ok(tests && 'exitCode' in tests);
    assert.equal(codesOf(report).includes('AUTOMATED_TESTS_FAILED'), !tests.passed);
    return [tests.passed, tests.timedOut ? 'stopped' : tests.total];
  };
  assert.deepEqual(await run(), [false, 0]);
  assert.deepEqual(await run('if (process.env.TELK_MODEL_API_KEY) throw 1'), [true, 1]);
  assert.deepEqual(await run('throw 1'), [false, 1]);
  assert.deepEqual(await run("console.log('x'.repeat(200000)); setInterval(() => {}, 999)"), [
    false,
    'stopped',
  ]);

  await writeFiles(root, { 'Resources/App/package.json': '{}' });
  const packaged = await scanWovent({ root: join(root, 'Resources/App'), runTests: true });
  assert.deepEqual([packaged.tests?.passed, packaged.release.hasLinkedGitHistory], [null, null]);
  assert.ok(!codesOf(packaged).includes('AUTOMATED_TESTS_FAILED'));
});
