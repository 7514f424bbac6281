// The one door to the specialist tools. It checks that the employee's role or an owner's explicit
// approval covers the tool, and that its receipt answers this request. Grants are the host's to check.

import { type Fields, fieldsOf, listOf } from '../../public/common/fields.js';
import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { is } from '../../public/common/shapes.js';
import type { ManagerPrincipal } from '../accounts/auth-service/principals.js';
import { refusal } from '../common/refusal.js';
import { isAdministrator } from '../workforce/administrator.js';
import type {
  CorraDocumentAction,
  CorraDraftReceipt,
  CorraVerificationReceipt,
} from './corra-document-action.js';
import { availableSpecialistTools, CATALOG, type Tool } from './specialist-tool-router/catalog.js';

export { availableSpecialistTools };

export const SPECIALIST_TOOLS_VERSION = 'wovent.telk.specialist-tool-router.v1';

/** An employee as the host has found them in the workspace. */
type TrustedEmployeeView = Fields & { readonly id: string; readonly organizationId: string };

export type ToolReceiptOf<Capability> = Capability extends 'document.draft'
  ? CorraDraftReceipt
  : Capability extends 'document.verify'
    ? CorraVerificationReceipt
    : Fields;

interface Caller {
  readonly organizationId: string;
  readonly employeeId: string;
  readonly requester: ManagerPrincipal;
}

interface SpecialistTools {
  readonly resolveTrustedEmployee: (
    caller: Caller,
  ) => Promise<TrustedEmployeeView | null> | TrustedEmployeeView | null;
  readonly corraDocumentAction: CorraDocumentAction;
  readonly soapResearchAction?: { execute(request: Fields): unknown };
  readonly soapProductionController?: {
    assess(batch: Fields): unknown;
    release(batch: Fields, requester: ManagerPrincipal): unknown;
  };
}

/**
 * An employee's title gives no right to a tool. Only the template to which the tool belongs does,
 * or an owner's approval that names the tool.
 */
function requireProfile(employee: TrustedEmployeeView, tool: Tool): void {
  const profile = tool.capability.startsWith('document.') ? 'document-control' : 'soap-formulation';
  const isApprovedCustom =
    employee.templateId === 'custom' &&
    employee.toolProfile === profile &&
    employee.ownerApprovedTools === true &&
    listOf(employee.approvedCapabilities).includes(tool.capability);
  if (employee.templateId !== tool.canonicalTemplate && !isApprovedCustom) {
    throw refusal(403, `This employee has no approved ${profile} profile`);
  }
}

/** The receipt of a tool, if it has exactly these values. */
function vouchedFor(answer: unknown, expected: Fields, unverified: string): Fields {
  const receipt = fieldsOf(answer);
  if (Object.entries(expected).some(([name, value]) => receipt[name] !== value)) {
    throw refusal(502, unverified);
  }
  return receipt;
}

async function runTool(
  { corraDocumentAction, soapResearchAction, soapProductionController }: SpecialistTools,
  { capability, provider, receiptSchema: schema, toolEffect }: Tool,
  { organizationId, employeeId, requester }: Caller,
  payload: Fields,
): Promise<Fields> {
  switch (provider) {
    case 'corra-document-action': {
      const isDraft = capability === 'document.draft';
      const caveat = isDraft ? 'ownerApprovalRequired' : 'humanApprovalNotImplied';
      return vouchedFor(
        await (isDraft ? corraDocumentAction.draft : corraDocumentAction.verifySource)(payload),
        { schema, effect: toolEffect, organizationId, employeeId, [caveat]: true },
        'Unverified specialist tool effect receipt',
      );
    }
    case 'soap-research-action':
      if (!soapResearchAction) {
        throw refusal(503, 'Approved soap calculation provider is not connected');
      }
      return vouchedFor(
        await soapResearchAction.execute({ ...payload, capability }),
        {
          schema,
          organizationId,
          employeeId,
          capability,
          manufacturingApproved: false,
          professionallyQualified: false,
          effectsExecuted: false,
        },
        'Unverified soap research calculation receipt',
      );
    case 'soap-production-release': {
      if (!soapProductionController) {
        throw refusal(503, 'Actual production release controller is not configured');
      }
      const batch = fieldsOf(payload.batch);
      if (batch.organizationId !== organizationId) {
        throw refusal(400, 'No organization-bound real production batch');
      }
      const isRelease = capability === 'soap.production-release';
      return vouchedFor(
        await (isRelease
          ? soapProductionController.release(batch, requester)
          : soapProductionController.assess(batch)),
        {
          schema,
          organizationId,
          batchId: batch.batchId,
          productionApproved: isRelease,
          ...(isRelease && { realManufacturingAuthorizedByHuman: true }),
        },
        'Production batch release verdict is not independently verified',
      );
    }
  }
}

export function createSpecialistToolRouter(tools: SpecialistTools) {
  async function execute<const Capability>(
    request: Caller & { readonly capability: Capability | undefined; readonly payload: unknown },
  ) {
    const { organizationId, employeeId, requester, payload } = request;
    const tool = CATALOG.find(({ capability }) => Object.is(capability, request.capability));
    if (!tool) throw refusal(400, 'Unregistered specialist capability');
    if (
      ![organizationId, employeeId].every(isUuidInAnyCase) ||
      !isAdministrator(requester, organizationId)
    ) {
      throw refusal(403, 'Authenticated organization execution required');
    }
    if (
      !is.fields(payload) ||
      payload.organizationId !== organizationId ||
      payload.employeeId !== employeeId ||
      fieldsOf(payload.requester).userId !== requester.userId
    ) {
      throw refusal(403, 'Employee task does not belong to authenticated actor');
    }
    const caller = { organizationId, employeeId, requester };
    const employee = await tools.resolveTrustedEmployee(caller);
    if (
      employee?.id !== employeeId ||
      employee.organizationId !== organizationId ||
      employee.executionState === 'revoked'
    ) {
      throw refusal(403, 'Employee enrollment invalid or revoked');
    }
    requireProfile(employee, tool);
    return {
      schema: SPECIALIST_TOOLS_VERSION,
      capability: tool.capability,
      employeeTemplate: employee.templateId,
      organizationId,
      employeeId,
      toolReceipt: (await runTool(tools, tool, caller, payload)) as ToolReceiptOf<Capability>,
      professionallyQualified: false,
    } as const;
  }

  return { execute, available: availableSpecialistTools };
}
