// The node runs this module too.

// The form of `role-knowledge-v1.json`, the catalog that grounds every role of the directory. The
// build makes it; the node takes role standards from it and the pages show it as job dossiers.

import { type Infer, is } from '../common/shapes.js';

export const ROLE_KNOWLEDGE_SCHEMA = 'wovent.occupational-grounding.v1';
export const ROLE_KNOWLEDGE_FILE = 'role-knowledge-v1.json';

const text = is.text();
const texts = is.list(text);

const matchFields = {
  code: text,
  title: text,
  /** The listed title that equals the role's; null for a code picked by judgement. */
  matchedAlias: is.nullable(text),
  matchMethod: text,
  confidence: is.oneOf('title-match', 'related-occupation', 'unverified-related'),
  score: is.number(),
  url: text,
  duties: texts,
};

const OnetMatch = is.object({ ...matchFields, description: text, knowledge: texts });
export type OnetMatch = Infer<typeof OnetMatch>;

const NocMatch = is.object({ ...matchFields, requirements: texts });
export type NocMatch = Infer<typeof NocMatch>;

export const RoleKnowledge = is.object({
  roleId: text,
  roleName: text,
  title: text,
  industryId: text,
  organizationSpecific: is.boolean,
  version: text,
  curriculumType: text,
  roleMission: text,
  acceptance: text,
  /** Professional or safety-critical decisions need a qualified human's sign-off. */
  humanGate: is.boolean,
  responsibilities: text,
  jobDuties: texts,
  competencies: texts,
  assessment: is.list(is.object({ id: text, question: text, rubric: texts })),
  sectorGuides: is.list(is.object({ id: text, title: text, content: text, url: text })),
  sourceMatchStatus: is.oneOf(
    'title-matched',
    'related-needs-human-mapping-review',
    'unverified-needs-expert-review',
  ),
  onet: is.nullable(OnetMatch),
  noc: is.nullable(NocMatch),
});
export type RoleKnowledge = Infer<typeof RoleKnowledge>;

/** An official classification of occupations, in the release from which the catalog was built. */
const Classification = is.object({
  version: text,
  /** Its name with the release, such as "O*NET 31.0". */
  label: text,
  url: text,
  attribution: text,
});
export type Classification = Infer<typeof Classification>;

export const RoleKnowledgeCatalog = is.object({
  schema: is.oneOf(ROLE_KNOWLEDGE_SCHEMA),
  generatedAt: text,
  /** The classifications. One whose tables were missing at the build is null. */
  source: is.object({
    onet: is.nullable(Classification),
    noc: is.nullable(Classification),
    fileSha256: is.fields,
  }),
  summary: is.fields,
  roles: is.list(RoleKnowledge),
});
export type RoleKnowledgeCatalog = Infer<typeof RoleKnowledgeCatalog>;
