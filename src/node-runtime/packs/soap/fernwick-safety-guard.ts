// The soap client's rule for its regulated products: no model's prose about products, suppliers,
// batches, certificates or sales reaches its members. They get one controlled text instead.

import {
  type FeatureOrganization,
  isFeatureOrganization,
  SOAP_CLIENT_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';
import { fieldsOf } from '../../../public/common/fields.js';
import { textOf } from '../../../public/common/text.js';
import { SAFE_TEXT } from './fernwick-safety-guard/safe-text.js';

export { SAFE_TEXT, VERIFIED_BATCH_STANDARD } from './fernwick-safety-guard/safe-text.js';

/** Matches inside longer words too: a needless hold is better than a missed one. */
const TOPIC =
  /soap|scent|ifra|fragrance|essential oil|supplier|allergen|batch|formula|lye|alkali|manufactur|cosmetic|product release|sell|sales|label|certificate|quality|sap value|cura?(?:tion|e)/i;

const HOLD = {
  sourceGuard: 'fernwick-fail-closed-regulated-product-source-v1',
  modelAnswerNotTreatedAsEvidence: true,
  manufacturingApproved: false,
  salesApproved: false,
  certificateVerificationPerformed: false,
} as const;

export function guardFernwickAnswer<Response>(
  request: {
    readonly organizationId?: unknown;
    readonly organizationName?: unknown;
    readonly question?: unknown;
  },
  response: Response,
  client: FeatureOrganization = SOAP_CLIENT_ORGANIZATION,
): Response {
  const organization = { id: request.organizationId, name: request.organizationName };
  if (!isFeatureOrganization(client, organization) || !TOPIC.test(textOf(request.question))) {
    return response;
  }
  if (typeof fieldsOf(response).answer !== 'string') {
    throw new Error('Invalid model answer receipt');
  }
  return { ...response, answer: SAFE_TEXT, ...HOLD };
}
