// Every tool that an employee can be given. Nothing is added to it while the node runs.

import { deepFreeze } from '../../../public/common/frozen.js';

const DOCUMENT_CONTROL = {
  provider: 'corra-document-action',
  canonicalTemplate: 'document-controller',
} as const;
const SOAP_RESEARCH = {
  provider: 'soap-research-action',
  toolEffect: 'deterministic-professional-research',
  receiptSchema: 'wovent.telk.soap-research.v1',
} as const;
const SOAP_PRODUCTION = {
  provider: 'soap-production-release',
  receiptSchema: 'wovent.telk.soap-production-release.v1',
} as const;
const ENGINEER = 'manufacturing--manufacturing-engineer';
const QUALITY_MANAGER = 'manufacturing--quality-assurance-manager';

/** The tools that the effect host runs, each as a portable task and a job of its `kind`. */
export const DOCUMENT_DRAFT = {
  capability: 'document.draft',
  ...DOCUMENT_CONTROL,
  toolEffect: 'organization-document.draft',
  receiptSchema: 'wovent.telk.corra-document-effect.v1',
  kind: 'document-draft',
  executed: true,
  state: 'draft-written',
} as const;
export const DOCUMENT_VERIFY = {
  capability: 'document.verify',
  ...DOCUMENT_CONTROL,
  toolEffect: 'organization-document.verify',
  receiptSchema: 'wovent.telk.corra-document-verification.v1',
  kind: 'document-verify',
  executed: false,
  state: 'integrity-reviewed',
} as const;

export const CATALOG = deepFreeze([
  DOCUMENT_DRAFT,
  DOCUMENT_VERIFY,
  { capability: 'soap.calculate', ...SOAP_RESEARCH, canonicalTemplate: ENGINEER },
  { capability: 'soap.scent-plan', ...SOAP_RESEARCH, canonicalTemplate: QUALITY_MANAGER },
  {
    capability: 'soap.production-assess',
    ...SOAP_PRODUCTION,
    canonicalTemplate: ENGINEER,
    toolEffect: 'manufacturing-batch.qualification',
  },
  {
    capability: 'soap.production-release',
    ...SOAP_PRODUCTION,
    canonicalTemplate: QUALITY_MANAGER,
    toolEffect: 'manufacturing-batch.authorized-release',
  },
] as const);

export type Tool = (typeof CATALOG)[number];
export type DocumentEffect = typeof DOCUMENT_DRAFT | typeof DOCUMENT_VERIFY;

export const documentEffectOf = (capability: unknown): DocumentEffect | undefined =>
  [DOCUMENT_DRAFT, DOCUMENT_VERIFY].find((effect) => effect.capability === capability);

export const availableSpecialistTools = () =>
  CATALOG.map(({ capability, provider, canonicalTemplate, toolEffect }) => ({
    capability,
    provider,
    canonicalTemplate,
    toolEffect,
    externalProviders: false,
    requiresOwnerCapability: true,
    qualificationCertified: false,
  }));
