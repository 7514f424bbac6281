// The read-only scan of the installation by KELVO, one of the maker's AI engineers. It proposes a
// repair for each finding and makes none, and nobody can have it run a command of their choosing.

import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fieldsOf } from '../../../public/common/fields.js';
import { readJsonFile } from '../../common/files.js';
import { INSTALLATION_ROOT } from '../../common/installation.js';
import { type Environment, readSetting } from '../../common/settings.js';
import { DEFAULT_ADAPTER } from '../../workforce/local-model.js';
import {
  checkComponents,
  checkImports,
  checkOfflineAssets,
  checkWiring,
} from './wovent-diagnostics/checks.js';
import {
  type DiagnosticFinding,
  failedTests,
  MISSING_ADAPTER,
  missingComponent,
  NO_HISTORY,
  SEVERITIES,
  STANDING_FINDINGS,
  scanIncomplete,
} from './wovent-diagnostics/findings.js';
import { isPackaged, runTestSuite } from './wovent-diagnostics/test-suite.js';
import { DEEPEST_FOLDER, MOST_FILES, walkInstallation } from './wovent-diagnostics/walk.js';

export { selectKelvoTests, type TestSuiteResult } from './wovent-diagnostics/test-suite.js';
export type { DiagnosticFinding };

const MOBILE_WORKFLOW = 'mobile-build.yaml';

interface ScanOptions {
  readonly runTests?: boolean;
  readonly now?: () => string;
  readonly root?: string;
  /** The data folder, which the scan leaves out if it lies inside the installation. */
  readonly dataRoot?: string;
  readonly environment?: Environment;
  /** Ends the test run. */
  readonly signal?: AbortSignal;
}

export type DiagnosticReport = Awaited<ReturnType<typeof scanWovent>>;

async function releaseFacts(root: string, environment: Environment) {
  // In a source tree the built program is one folder below the project's own files.
  const find = (name: string) =>
    [join(root, name), join(root, '..', name)].find((path) => existsSync(path));
  const manifest = find('package.json');
  if (!manifest) throw new Error('The installation has no package manifest');
  const packaged = isPackaged(root);
  return {
    nodeScripts: Object.keys(fieldsOf(fieldsOf(await readJsonFile(manifest)).scripts)),
    mobileBuildWorkflowPresent: find(MOBILE_WORKFLOW) !== undefined,
    localVeskAdapterPresent: existsSync(
      readSetting('WOVENT_VESK_ADAPTER', environment) || DEFAULT_ADAPTER,
    ),
    hasLinkedGitHistory: packaged ? null : find('.git') !== undefined,
    packagedRuntime: packaged,
    sourceHistoryNotEmbeddedInRelease: packaged,
  };
}

export async function scanWovent({
  runTests = false,
  now = () => new Date().toISOString(),
  root = INSTALLATION_ROOT,
  environment = process.env,
  dataRoot = readSetting('COLLAB_DATA_DIR', environment) || join(root, 'data'),
  signal,
}: ScanOptions = {}) {
  const timestamp = now();
  const { files, isComplete } = await walkInstallation(root, resolve(dataRoot));
  const imports = await checkImports(root, files);
  const assets = await checkOfflineAssets(root);
  const release = await releaseFacts(root, environment);
  const tests = runTests ? await runTestSuite(root, signal) : null;
  const needsAdapter = readSetting('TELK_MODEL_ROUTE', environment) !== 'professional-service';

  const findings = [
    !isComplete &&
      scanIncomplete(
        'project-root',
        `The scan reached its limit of ${MOST_FILES} files or ${DEEPEST_FOLDER} levels of folders; what lies beyond was not inspected`,
      ),
    ...imports.findings,
    ...assets.findings,
    ...(await checkComponents(root)),
    !release.mobileBuildWorkflowPresent &&
      missingComponent('IOS_CI_PIPELINE_MISSING', MOBILE_WORKFLOW),
    ...(await checkWiring(root, files)),
    needsAdapter && !release.localVeskAdapterPresent && MISSING_ADAPTER,
    release.hasLinkedGitHistory === false && NO_HISTORY,
    ...STANDING_FINDINGS,
    tests?.passed === false &&
      failedTests('tests', `Fixed test suite failed: ${JSON.stringify(tests)}`),
  ].filter((finding) => finding !== false);

  return {
    schema: 'wovent.kelvo.diagnostic.v1',
    scanner: 'KELVO – Wovent Systems Integrity Analyst',
    timestamp,
    mode: 'read-only-no-repairs',
    root,
    inventory: {
      filesInspected: files.length,
      jsModules: imports.jsModules,
      relativeImportsChecked: imports.relativeImportsChecked,
      assetsChecked: assets.assetsChecked,
    },
    findings,
    bySeverity: Object.fromEntries(
      SEVERITIES.map((level) => [
        level,
        findings.filter(({ severity }) => severity === level).length,
      ]),
    ),
    release,
    tests,
    recommendations: findings
      .filter(({ severity }) => severity === 'critical' || severity === 'high')
      .map(({ code, proposedRepair }) => ({ issue: code, action: proposedRepair })),
    externalActionsExecuted: false,
    certification: 'not-an-independent-security-audit',
  } as const;
}
