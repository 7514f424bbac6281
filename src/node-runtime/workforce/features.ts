// What single organizations add to the AI work of their employees. The workforce knows none of their
// packs, so whoever assembles it hands these in.

import type { FeatureOrganization } from '../../public/common/feature-organizations.js';
import { fieldsOf } from '../../public/common/fields.js';
import type { ReasoningRequest } from './reasoning.js';

interface EmployeePlaybook {
  readonly project: string;
  readonly mandate: string;
  readonly workflow: string;
  readonly deliverable: string;
}

/** Each organization is by default the one that the installation names. */
export interface Features {
  readonly maker?: FeatureOrganization;
  readonly scoutGroup?: FeatureOrganization;
  readonly soapClient?: FeatureOrganization;
  /** The maker's playbooks, by employee name. */
  readonly playbooks?: Pick<ReadonlyMap<string, EmployeePlaybook>, 'get'>;
}

/**
 * Replaces what a model must not say under an organization's own rules. Whoever receives an answer
 * has to call it, because no model adapter, provider or worker machine does.
 */
export type GuardAnswer = <Answer>(
  request: ReasoningRequest,
  answer: Answer,
  features: Features,
) => Answer;

/** Whether a guard has put an organization's own text in place of all that the model said. */
export function isFixedText(answer: unknown): boolean {
  const { modelOutputOverridden, modelAnswerNotTreatedAsEvidence } = fieldsOf(answer);
  return modelOutputOverridden === true || modelAnswerNotTreatedAsEvidence === true;
}
