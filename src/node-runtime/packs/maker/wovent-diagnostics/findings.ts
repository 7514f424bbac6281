// What the scan can find, how grave each is, and the repair that it proposes and never makes.

export const SEVERITIES = ['critical', 'high', 'medium', 'low'] as const;

const kind =
  (severity: (typeof SEVERITIES)[number], code: string, proposedRepair: string) =>
  (path: string, detail: string) =>
    ({
      severity,
      code,
      path,
      detail,
      proposedRepair,
      requiresOwnerApproval: true,
      automaticRepair: false,
    }) as const;

export type DiagnosticFinding = ReturnType<ReturnType<typeof kind>>;

export const ROLE_DATA = 'occupational-data/role-knowledge-v1.json';

export const scanIncomplete = kind(
  'high',
  'SCAN_INCOMPLETE',
  'Move what does not belong to the installation out of its folder, then scan again',
);

export const brokenImport = kind(
  'high',
  'BROKEN_LOCAL_IMPORT',
  'Restore missing module or correct import path, then run controlled node syntax and integration tests',
);

export const missingAsset = kind(
  'high',
  'OFFLINE_ASSET_MISSING',
  'Correct asset manifest or restore the missing offline resource',
);

export const missingComponent = (code: string, path: string): DiagnosticFinding =>
  kind(
    'high',
    code,
    'Restore from the accepted current main source, not a stale release archive',
  )(path, 'Required integration component absent');

export const notWired = kind(
  'medium',
  'FEATURE_NOT_WIRED',
  'Wire feature into current app entrypoint only after reviewing parallel workstreams',
);

export const failedTests = kind(
  'high',
  'AUTOMATED_TESTS_FAILED',
  'Restore current source tests and rerun the full regression gate',
);

export const MISSING_ADAPTER = kind(
  'critical',
  'VESK_LOCAL_ADAPTER_MISSING',
  'Reprovision approved original model adapter; never replace it with generic model',
)('external-local:VESK', 'Authoritative VESK companion adapter missing');

export const NO_HISTORY = kind(
  'medium',
  'NO_LOCAL_GIT_HISTORY',
  'Verify authoritative remote branch and current commit before publishing',
)(
  'project-root',
  'This working project root has no .git directory; source-to-commit traceability is not established here',
);

/** Limits of Wovent itself, which every report repeats. */
export const STANDING_FINDINGS: readonly DiagnosticFinding[] = [
  kind(
    'critical',
    'SHARED_WORKSPACE_KEY',
    'Introduce independently audited per-user/per-record envelope encryption, revocation and key rotation before sensitive customer use',
  )(
    'auth-service.js',
    'Current approved org members receive a shared workspace secret. Per-user encrypted ACL is not yet proven; unsafe for youth, payroll, medical and restricted records',
  ),
  kind(
    'high',
    'PROFESSIONAL_UNVERIFIED',
    'Run scored real-role acceptance and independent domain evaluation before stating qualifications',
  )(
    ROLE_DATA,
    'Professional role descriptions and tests do not independently qualify 516 occupational models',
  ),
];

const MOST_OF_A_KIND = 20;

/** The report travels in a worklog, which must fit into one envelope however much is broken. */
export function abridged(
  findings: readonly DiagnosticFinding[],
  what: string,
): readonly DiagnosticFinding[] {
  const [next, ...later] = findings.slice(MOST_OF_A_KIND);
  if (!next) return findings;
  const detail = `Further ${what} not listed: ${later.length + 1}`;
  return [...findings.slice(0, MOST_OF_A_KIND), { ...next, path: 'project-root', detail }];
}
