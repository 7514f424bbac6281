// Lets an AI employee of the soap client run the two research calculations. It writes nothing, and
// its receipt says that nothing is approved for manufacture or sale.

import { type Fields, fieldsOf, hasOnlyFields } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { areFunctions, is } from '../../../public/common/shapes.js';
import { evaluateSoapScentRun } from '../../../public/packs/soap/scent-run.js';
import {
  OIL_GRAMS_PER_BATCH,
  SCENT_GRAMS_PER_BATCH,
} from '../../../public/packs/soap/soap-formula/company-limits.js';
import { calculateSoapFormula } from '../../../public/packs/soap/soap-formula.js';
import { demand, refusal } from '../../common/refusal.js';
import { administratorOf } from '../../workforce/administrator.js';
import { digestOf } from './production-records.js';

export const SOAP_RESEARCH_SCHEMA = 'wovent.telk.soap-research.v1';

const LONGEST_INPUT = 20_000;
const REQUEST_FIELDS = [
  'organizationId',
  'employeeId',
  'taskId',
  'requester',
  'sourceSha256',
  'input',
  'capability',
];
const Capability = is.oneOf('soap.calculate', 'soap.scent-plan');

export type SoapResearchRequest = ReturnType<typeof readRequest>;

interface SoapResearchCollaborators {
  /** Completes with the binding of an organization that has the company's research standard. */
  readonly resolveVerifiedBusiness: (
    asked: Pick<SoapResearchRequest, 'organizationId' | 'requester'>,
  ) => Promise<unknown>;
  /** Completes with the employee's current grant for this very source, task and input. */
  readonly authorizeCalculation: (
    asked: Omit<SoapResearchRequest, 'input' | 'capability'> & {
      readonly scope: string;
      readonly inputSha256: string;
    },
  ) => Promise<unknown>;
}

function readRequest(given: unknown) {
  if (!is.fields(given) || !hasOnlyFields(given, REQUEST_FIELDS)) {
    throw refusal(400, 'Invalid soap tool request');
  }
  // A copy, so that the input for which the grant is given is the one that is calculated.
  const request = structuredClone(given);
  const idOf = (name: string): string =>
    demand(isUuidInAnyCase, request[name], 400, `Invalid ${name}`);
  const organizationId = idOf('organizationId');
  const read = {
    organizationId,
    employeeId: idOf('employeeId'),
    taskId: idOf('taskId'),
    sourceSha256: demand(is.digest, request.sourceSha256, 400, 'Approved source digest required'),
    requester: demand(
      administratorOf(organizationId),
      request.requester,
      403,
      'Authenticated owner/admin requested calculation required',
    ),
    capability: demand(Capability, request.capability, 400, 'Unknown typed soap tool'),
    input: demand(
      is.fields,
      request.input,
      400,
      'Actual documented ingredients and inputs required',
    ),
  };
  const { capability, input } = read;
  if (JSON.stringify(input).length > LONGEST_INPUT) {
    throw refusal(413, 'Unbounded formulation input');
  }
  if (capability === 'soap.scent-plan' && ![input.oils, input.scentBatches].every(Array.isArray)) {
    throw refusal(
      403,
      'Source-bound scent plans require explicit oils and fragrances, not illustrative defaults',
    );
  }
  return read;
}

const keepsCompanyLimits = (batchCount: number, oilGrams: number, scentGrams: number): boolean =>
  oilGrams === OIL_GRAMS_PER_BATCH * batchCount && scentGrams <= SCENT_GRAMS_PER_BATCH * batchCount;

function calculateFormula(input: Fields) {
  const result = calculateSoapFormula(input);
  const { manufacturingApproved, status, batchCount, oilsGrams, fragranceGrams } = result;
  const isResearch = !manufacturingApproved && status === 'research-estimate-only';
  if (!isResearch || !keepsCompanyLimits(batchCount, oilsGrams, fragranceGrams)) {
    throw refusal(502, 'Soap calculation receipt violated company constraints');
  }
  return result;
}

function planScents(input: Fields) {
  const result = evaluateSoapScentRun(input);
  const { validation, batchCount, oilGramsTotal, fragranceTotalGrams } = result;
  const isResearch =
    !validation.manufacturingApproved &&
    validation.safetyApproval === 'BLOCKED-UNTIL-REAL-EVIDENCE';
  if (!isResearch || !keepsCompanyLimits(batchCount, oilGramsTotal, fragranceTotalGrams)) {
    throw refusal(502, 'Scent formulation research receipt violated company constraints');
  }
  return result;
}

export function createSoapResearchAction({
  authorizeCalculation,
  resolveVerifiedBusiness,
}: SoapResearchCollaborators) {
  if (!areFunctions(authorizeCalculation, resolveVerifiedBusiness)) {
    throw new TypeError(
      'Current per-employee tool grants and authoritative company binding required',
    );
  }

  async function execute(request: unknown) {
    const { input, capability, ...task } = readRequest(request);
    const { organizationId, employeeId, taskId, sourceSha256, requester } = task;

    const business = fieldsOf(await resolveVerifiedBusiness({ organizationId, requester }));
    if (
      business.organizationId !== organizationId ||
      business.companyPolicy !== 'fernwick.soap-research.v1' ||
      business.verified !== true
    ) {
      throw refusal(403, 'This owner-approved company research standard is not installed');
    }

    const inputSha256 = digestOf(input);
    const Grant = is.object({
      authorized: is.oneOf(true),
      organizationId: is.oneOf(organizationId),
      employeeId: is.oneOf(employeeId),
      scope: is.oneOf(capability),
      sourceSha256: is.oneOf(sourceSha256),
    });
    const grant = await authorizeCalculation({ ...task, scope: capability, inputSha256 });
    demand(Grant, grant, 403, 'Current role-specific calculation grant denied');

    const result = capability === 'soap.calculate' ? calculateFormula(input) : planScents(input);
    return {
      schema: SOAP_RESEARCH_SCHEMA,
      organizationId,
      employeeId,
      taskId,
      capability,
      kind: 'deterministic-professional-research',
      sourceSha256,
      inputSha256,
      resultSha256: digestOf(result),
      result,
      effectsExecuted: false,
      manufacturingApproved: false,
      saleAuthorized: false,
      qualifiedChemistAttestation: false,
      sourceIdentityRequiresOperatorVerification: true,
      professionallyQualified: false,
    } as const;
  }

  return { execute };
}

export type SoapResearchReceipt = Awaited<
  ReturnType<ReturnType<typeof createSoapResearchAction>['execute']>
>;
