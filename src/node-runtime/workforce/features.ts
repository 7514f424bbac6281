// What single organizations add to the AI work of their employees. The workforce knows none of their
// packs, so whoever assembles it hands these in.

import type { FeatureOrganization } from '../../public/common/feature-organizations.js';
import type { ReasoningRequest } from './reasoning.js';

interface EmployeePlaybook {
  readonly project: string;
  readonly mandate: string;
  readonly workflow: string;
  readonly deliverable: string;
}

/** The organizations are the installation's own by default. */
export interface Features {
  readonly maker?: FeatureOrganization;
  readonly scoutGroup?: FeatureOrganization;
  readonly soapClient?: FeatureOrganization;
  /** The maker's playbooks, by employee name. */
  readonly playbooks?: Pick<ReadonlyMap<string, EmployeePlaybook>, 'get'>;
}

/**
 * Replaces what an organization's own rules don't let a model say. Whoever takes an answer in calls
 * it, since none of those that make one, here or elsewhere, does.
 */
export type GuardAnswer = <Answer>(
  request: ReasoningRequest,
  answer: Answer,
  features: Features,
) => Answer;
