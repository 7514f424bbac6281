// The two technical tools that an employee can run. Both are the maker's, and neither takes input.

import {
  type FeatureOrganization,
  isFeatureOrganization,
  MAKER_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';
import { fieldsOf, listOf } from '../../../public/common/fields.js';
import { is } from '../../../public/common/shapes.js';
import { isKELVO, isOrvan } from '../../../public/workforce/named-employees.js';
import { demand, refusal } from '../../common/refusal.js';
import { runSoftwareTests, type TestRunReceipt } from '../fixed-test-run.js';
import { resultDigest } from '../node-authority.js';
import { REASONING_SCHEMA, type ReasoningReceipt } from '../reasoning.js';
import type { Task } from './task.js';

const DiagnosticReport = is.object({
  schema: is.oneOf('wovent.kelvo.diagnostic.v1'),
  mode: is.oneOf('read-only-no-repairs'),
  externalActionsExecuted: is.oneOf(false),
  findings: is.list(is.anything),
});

export interface FixedTools {
  readonly testRunner?: (options: { readonly signal: AbortSignal }) => Promise<TestRunReceipt>;
  /** The read-only scan of the installation. */
  readonly diagnosticRunner: (options: {
    readonly runTests: true;
    readonly signal: AbortSignal;
  }) => Promise<unknown>;
}

interface ToolRun {
  readonly name: string;
  readonly receipt: object;
}

export async function runFixedTool(
  { organization, employee, assignment }: Task,
  { testRunner = runSoftwareTests, diagnosticRunner }: FixedTools,
  signal: AbortSignal,
  maker: FeatureOrganization = MAKER_ORGANIZATION,
): Promise<ToolRun> {
  const { templateId } = employee.values;
  if (
    isFeatureOrganization(maker, organization.org) &&
    templateId === 'software-engineer' &&
    assignment
  ) {
    const { portfolioKey } = assignment.values;
    if (isKELVO(employee) && portfolioKey === 'wovent') {
      const report = await diagnosticRunner({ runTests: true, signal });
      const invalid = 'KELVO diagnostic receipt failed fixed read-only validation';
      const receipt = demand(DiagnosticReport, report, 502, invalid);
      return { name: 'KELVO: fixed read-only Wovent diagnostic', receipt };
    }
    if (isOrvan(employee)) {
      const receipt = await testRunner({ signal });
      return { name: 'Orvan: fixed approved Wovent regression', receipt };
    }
  }
  throw refusal(403, 'Fixed diagnostics restricted to KRT assigned KELVO or engineer Orvan');
}

function testState(receipt: object): string {
  const { tests } = fieldsOf(receipt);
  // In a diagnostic report, `tests` is the receipt of a test run. In such a receipt itself, it is a
  // number.
  const { passed } = fieldsOf(is.fields(tests) ? tests : receipt);
  if (typeof passed !== 'boolean') return 'not-run';
  return passed ? 'passed' : 'failed-or-timed-out';
}

/** Says what a tool found, without any model. */
export function toolAnswer(task: Task, { name, receipt }: ToolRun): ReasoningReceipt {
  const sha256 = resultDigest(receipt);
  const findings = listOf(fieldsOf(receipt).findings).length;
  return {
    organizationId: task.organization.orgId,
    employeeId: task.employee.id,
    schema: REASONING_SCHEMA,
    model: 'signed-fixed-technical-execution-v1',
    answer:
      `${name} actually executed. Source findings: ${findings}. ` +
      `Approved fixed tests: ${testState(receipt)}. Evidence SHA-256: ${sha256}. ` +
      'Inspect the attached exact diagnostic/test receipt before accepting any repair; ' +
      'no model inference, external effect, file edit or professional credential was claimed.',
    sourceHashes: [{ id: 'signed-fixed-tool-result', sha256 }],
    citationStatus: 'verified_tool_receipt',
    cpuOnly: true,
    externalActionExecuted: false,
  };
}
