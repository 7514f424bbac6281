// The scan's checks of modules, offline assets, required components and the page's wiring.

import { existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { isFile, readTextFile } from '../../../common/files.js';
import {
  abridged,
  brokenImport,
  type DiagnosticFinding,
  missingAsset,
  missingComponent,
  notWired,
  ROLE_DATA,
} from './findings.js';
import { relativeImports } from './imports.js';
import { selectKelvoTests } from './test-suite.js';

const LARGEST_MODULE = 1_100_000;
const APP_ENTRY = 'public/app.js';
const OFFLINE_WORKER = 'public/sw.js';

const REQUIRED_COMPONENTS = [
  [APP_ENTRY, 'APP_SHELL_MISSING'],
  ['public/workforce/ai-workforce.js', 'AI_WORKFORCE_MISSING'],
  ['public/workforce/ai-live-panel.js', 'LIVE_AI_PANEL_MISSING'],
  ['public/reports/ai-reporting.js', 'REPORTING_UI_MISSING'],
  ['public/mesh/mesh-ui.js', 'MESH_UI_MISSING'],
  ['public/workforce/ca-law-registry.js', 'CANADIAN_LAW_REGISTRY_MISSING'],
  ['node-runtime/workforce/agent-executor.js', 'AGENT_EXECUTOR_MISSING'],
  ['node-runtime/workforce/supervised-queue.js', 'SUPERVISED_QUEUE_MISSING'],
  ['node-runtime/mesh/mesh-coordinator.js', 'MESH_COORDINATOR_MISSING'],
  ['node-runtime/workforce/ca-compliance.js', 'PRIVACY_POLICY_MISSING'],
  [ROLE_DATA, 'ROLE_DATA_MISSING'],
] as const;

const WIRED_FEATURES = ['makeAIWorkforce', 'makeAILivePanel', 'makeAIReporting'];

const isBelow = (path: string, ...folder: readonly string[]): boolean =>
  path.startsWith(join(...folder) + sep);

/** Their `import()` calls run in a browser, where a path starts from the page's address. */
const drivesBrowser = (path: string): boolean =>
  isBelow(path, 'tests') || isBelow(path, 'tools', 'bench');

/** A folder of the same name, which most larger modules have, is not the module. */
async function isImportable(path: string): Promise<boolean> {
  for (const candidate of [path, `${path}.js`, `${path}.mjs`, join(path, 'index.js')]) {
    if (await isFile(candidate)) return true;
  }
  return false;
}

export async function checkImports(root: string, files: readonly string[]) {
  const findings: DiagnosticFinding[] = [];
  const present = new Set(files.map((file) => join(root, file)));
  let jsModules = 0;
  let relativeImportsChecked = 0;
  for (const file of files.filter((name) => /\.m?js$/.test(name))) {
    const path = join(root, file);
    const isLeftOut = selectKelvoTests(root, [basename(file)]).entries.length === 0;
    if (isLeftOut || (await stat(path)).size > LARGEST_MODULE) continue;
    jsModules += 1;
    const source = await readFile(path, 'utf8');
    for (const imported of relativeImports(source, { withCalls: !drivesBrowser(file) })) {
      relativeImportsChecked += 1;
      const target = join(dirname(path), imported);
      if (present.has(target) || (await isImportable(target))) continue;
      findings.push(brokenImport(file, imported));
    }
  }
  return { jsModules, relativeImportsChecked, findings: abridged(findings, 'broken imports') };
}

export async function checkOfflineAssets(root: string) {
  const worker = (await readTextFile(join(root, OFFLINE_WORKER))) ?? '';
  const assets = Array.from(worker.matchAll(/(['"])(\.\/.*?)\1/g), ([, , asset = '']) => asset);
  const findings = assets
    .filter((asset) => !existsSync(join(root, 'public', asset)))
    .map((asset) => missingAsset(OFFLINE_WORKER, asset));
  return { assetsChecked: assets.length, findings: abridged(findings, 'missing assets') };
}

export async function checkComponents(root: string): Promise<DiagnosticFinding[]> {
  const findings: DiagnosticFinding[] = [];
  for (const [path, code] of REQUIRED_COMPONENTS) {
    if (!(await isFile(join(root, path)))) findings.push(missingComponent(code, path));
  }
  return findings;
}

export async function checkWiring(root: string, files: readonly string[]) {
  const entry = [APP_ENTRY, ...files.filter((file) => isBelow(file, 'public', 'app'))];
  const texts = await Promise.all(
    entry.map((file) => readFile(join(root, file), 'utf8').catch(() => '')),
  );
  return WIRED_FEATURES.filter((name) => !texts.some((text) => text.includes(name))).map((name) =>
    notWired(APP_ENTRY, name),
  );
}
