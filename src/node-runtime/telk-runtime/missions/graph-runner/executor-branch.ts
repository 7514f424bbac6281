// A step that no skill takes is answered by the executor.

import {
  isFeatureOrganization,
  MAKER_ORGANIZATION,
} from '../../../../public/common/feature-organizations.js';
import { cutText } from '../../../../public/common/text.js';
import { isKELVO, isOrvan } from '../../../../public/workforce/named-employees.js';
import { vouchedText } from '../../../../public/workforce/vouched.js';
import type { ExecutorResult } from '../../../workforce/agent-executor.js';
import { handOverRecord } from '../../../workforce/record-handoff.js';
import { type Dispatch, portableTaskFor } from './dispatch.js';

const ASKS_FOR_TESTS = /\b(?:test|regression|diagnos|audit|qa|verify|build)\b/i;

async function handoffText(dispatch: Dispatch): Promise<string> {
  const { context, description, services } = dispatch;
  const parts: string[] = [];
  if (context) parts.push(handOverRecord(context));
  if (services.cognition?.enabled) {
    const goal = cutText(description, 250);
    const task = portableTaskFor(dispatch, goal);
    const { goalPlan } = await services.cognition.run({ task, goal });
    parts.push(
      `Original VESK Orrevant hypothesis, unverified advisory not a tool grant: ${goalPlan}`,
    );
  }
  return cutText(parts.join('\n\n'), 1500);
}

function usesFixedTool({ services, organization, employee, assignment, description }: Dispatch) {
  return (
    isFeatureOrganization(services.maker ?? MAKER_ORGANIZATION, organization.org) &&
    // Any editor can write this key, and it has a program run on the owner's machine.
    vouchedText(organization.standing, assignment, 'portfolioKey') === 'wovent' &&
    employee.values.templateId === 'software-engineer' &&
    (isKELVO(employee) || (isOrvan(employee) && ASKS_FOR_TESTS.test(description)))
  );
}

export async function runExecutor(dispatch: Dispatch): Promise<ExecutorResult> {
  const { services, claim, requester, portableTask, stopped } = dispatch;
  const { executor } = services;
  const handoffContext = await handoffText(dispatch);
  const runTests = usesFixedTool(dispatch);
  return executor.executeApproved({
    orgId: claim.organizationId,
    employeeId: claim.employeeId,
    assignmentId: claim.assignmentId,
    requester,
    portableTask,
    orderedWordsSha256: claim.order?.wordsSha256,
    handoffContext,
    runTests,
    verifiedToolOnly: runTests,
    ...(stopped && { gone: stopped }),
  });
}
