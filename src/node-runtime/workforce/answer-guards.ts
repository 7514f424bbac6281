import type { FeatureOrganization } from '../../public/common/feature-organizations.js';
import { guardScoutsAnswer } from '../packs/scouts/scouts-safety-guard.js';
import { guardFernwickAnswer } from '../packs/soap/fernwick-safety-guard.js';
import type { ReasoningRequest } from './reasoning.js';

/** The installation's own by default. */
export interface GuardedOrganizations {
  readonly scoutGroup?: FeatureOrganization;
  readonly soapClient?: FeatureOrganization;
}

/**
 * Passes an employee's answer through the guards of the scout group and of the soap client. Whoever
 * takes an answer in calls it, since none of those that make one, here or elsewhere, does.
 */
export const guardAnswer = <Answer>(
  request: ReasoningRequest,
  answer: Answer,
  { scoutGroup, soapClient }: GuardedOrganizations = {},
): Answer =>
  guardFernwickAnswer(request, guardScoutsAnswer(request, answer, scoutGroup), soapClient);
