// Turns a definition into the blank record that people fill in.

import { deepFreeze } from '../../../common/frozen.js';
import type { Definition } from './definition.js';
import { SOURCES } from './sources.js';

export const FERNWICK_TEMPLATE_PACK = 'fernwick-cosmetics-record-library-20261119.v1';

const USUAL_LIMITS =
  'This is an original internal record/checklist, not an official Health Canada submission form or regulatory approval. Confirm the current law and the exact product classification with a qualified human.';

const bodyOf = (definition: Definition, sourceLinks: readonly string[]): string =>
  [
    `# Fernwick — ${definition.title}`,
    '**Organization:** Fernwick — Soap & Cosmetics Business',
    `**Document reference:** FW-COS-${definition.number} / Rev. 0 — UNISSUED TEMPLATE`,
    `**Regulatory status:** ${definition.classification}`,
    '**Owner:** [actual responsible employee/qualified human]  **Corra custodian:** [assigned reviewer]',
    '**Product / SKU / formulation revision:** [actual IDs, if applicable]',
    '**Effective date / supersedes:** [blank]   **Review state:** DRAFT — NOT APPROVED',
    '**Scope:** All records are Fernwick organization-scoped. Restricted personal records belong in individually authorized Protected Records, not shared templates.',
    '## Required data / working record',
    ...definition.fields.map((field) => `- **${field}**: [complete from actual evidence]`),
    '## Verification and supporting evidence',
    '- Original source document name, revision and source SHA-256: [blank]',
    '- Test result or verification method, date and instrument/standard (if relevant): [blank]',
    '- Deviations, restrictions, negative-case checks and open questions: [blank]',
    '- Evidence attachments/controlled references, with actual lot/product IDs: [blank]',
    '## Human review / version control',
    '- Prepared by (actual person; no generated signatures): [blank]',
    '- Reviewed by (actual qualified person): [blank]',
    '- Approval decision / date / explicit signed evidence: [blank]',
    '- Change reason, superseded version and retention classification: [blank]',
    '- Next regulatory review date: [blank]',
    '## Authoritative references',
    ...sourceLinks.map((link) => `- ${link}`),
    '## Important limits',
    definition.limits ?? USUAL_LIMITS,
    'Do not claim an actual regulatory filing, supplier certificate, approval, laboratory result or signature unless independently documented.',
  ].join('\n\n');

export function make(definition: Definition) {
  const { number, title, category, classification, fields } = definition;
  if (number === '' || title === '' || fields.length === 0) {
    throw new Error('Incomplete controlled template definition');
  }
  const sources = definition.sources ?? ['regulations', 'notification'];
  const sourceLinks = sources.map((key) => SOURCES[key]);
  return deepFreeze({
    id: `fw-cos-${number}`,
    title,
    category,
    classification,
    body: bodyOf(definition, sourceLinks),
    sourceLinks,
    reviewState: 'draft',
    regulatoryApproval: false,
    officialGovernmentForm: false,
    pack: FERNWICK_TEMPLATE_PACK,
  } as const);
}

export type CosmeticRecordTemplate = ReturnType<typeof make>;
