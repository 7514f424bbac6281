import type { FeatureOrganization } from '../../public/common/feature-organizations.js';
import { guardScoutsAnswer } from '../packs/scouts/scouts-safety-guard.js';
import { guardFernwickAnswer } from '../packs/soap/fernwick-safety-guard.js';
import { isPlannerRequest, type ReasoningReceipt, type ReasoningRequest } from './reasoning.js';

/** The installation's own by default. */
export interface GuardedOrganizations {
  readonly scoutGroup?: FeatureOrganization;
  readonly soapClient?: FeatureOrganization;
}

/** Passes an answer through the guards of the scout group and of the soap client. */
export function guardAnswer(
  request: ReasoningRequest,
  receipt: ReasoningReceipt,
  { scoutGroup, soapClient }: GuardedOrganizations = {},
): ReasoningReceipt {
  // A plan is JSON that no person reads, and a notice in front of it would make it unreadable.
  if (isPlannerRequest(request)) return receipt;
  return guardFernwickAnswer(request, guardScoutsAnswer(request, receipt, scoutGroup), soapClient);
}
