// The legal checks in front of every AI employee's reasoning. They depend on no model and grant
// nothing: whatever passes still needs a human's review.

import {
  CANADIAN_LAW_PACK_VERSION,
  type LegalOrganization,
  type LegalSourceItem,
  legalApplicabilityWarnings,
  legalProfile,
  legalSourcePack,
} from '../../public/workforce/ca-law-registry.js';
import { sha256Hex } from '../common/digests.js';

export { DATA_CLASSES, isProtectedData, normalizeDataClass } from './ca-compliance/data-classes.js';
export { redactForAIEvidence } from './ca-compliance/evidence-filter.js';
export { privacyIncidentTriage } from './ca-compliance/incident-triage.js';
export { preflightCanadianTask } from './ca-compliance/preflight.js';

/** A law's text, sealed with its digest. */
export interface LegalStandard extends LegalSourceItem {
  readonly sha256: string;
}

/** The one to three laws that go with a request. */
export const canadianLegalStandards = ({
  organization,
  task = '',
  limit = 3,
}: {
  readonly organization?: LegalOrganization;
  readonly task?: string;
  readonly limit?: number;
} = {}): LegalStandard[] =>
  legalSourcePack(organization, task, limit).map((law) =>
    Object.assign(law, { sha256: sha256Hex(law.content) }),
  );

/** What is known of an organization in law, and what must still be confirmed. */
export const complianceSummary = (organization?: LegalOrganization) =>
  ({
    schema: 'wovent.ca.compliance.v1',
    lawPackVersion: CANADIAN_LAW_PACK_VERSION,
    profile: legalProfile(organization),
    warnings: legalApplicabilityWarnings(organization),
    complianceCertified: false,
    requiresHumanReview: true,
    externalActionAuthorized: false,
  }) as const;
