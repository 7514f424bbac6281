// What every member may read: a role's dossier, and the register of Canadian law.

import { html, type Markup, type MarkupValue } from '../../ui/markup.js';
import { send } from '../../ui/node-calls.js';
import { type DirectoryProfile, directoryPreset } from '../ai-directory.js';
import {
  CANADIAN_LAW_ENTRIES,
  type LawEntry,
  legalApplicabilityWarnings,
  selectCanadianLaws,
} from '../ca-law-registry.js';
import {
  ROLE_KNOWLEDGE_FILE,
  type RoleKnowledge,
  RoleKnowledgeCatalog,
} from '../role-knowledge.js';
import { footnote, outsideLink } from '../workbench/markup.js';
import { required } from '../workbench.js';
import type { WorkforcePage } from './page.js';

type Sources = RoleKnowledgeCatalog['source'];

const MATCH_LINES: Readonly<Record<RoleKnowledge['sourceMatchStatus'], string>> = {
  'title-matched': 'Official occupation title matched',
  'related-needs-human-mapping-review': 'Related occupation: requires human mapping review',
  'unverified-needs-expert-review':
    'Wovent role-specific charter: official occupation match pending',
};

async function fetchCatalog(): Promise<RoleKnowledgeCatalog> {
  const catalog: unknown = await send(ROLE_KNOWLEDGE_FILE, {})
    .then((response) => response.ok && response.json())
    .catch(() => undefined);
  if (!RoleKnowledgeCatalog(catalog)) throw new Error('Occupation knowledge package unavailable');
  return catalog;
}

/** The releases are those that the catalog was built from. */
function sourceLinks({ onet, noc, sectorGuides }: RoleKnowledge, sources: Sources): Markup[] {
  const occupations = [
    { match: onet, label: `U.S. ${sources.onet?.label ?? 'O*NET'}` },
    { match: noc, label: `Canada ${sources.noc?.label ?? 'NOC'}` },
  ].flatMap(({ match, label }) =>
    match && match.confidence !== 'unverified-related'
      ? [{ url: match.url, text: `${label} — ${match.title} (${match.confidence})` }]
      : [],
  );
  const guides = sectorGuides.map(({ url, title }) => ({
    url,
    text: `${title} (sector standard)`,
  }));
  return [...occupations, ...guides]
    .filter(({ url }) => url.startsWith('https://'))
    .map(({ url, text }) => outsideLink(url, text));
}

function attribution({ onet, noc }: RoleKnowledge, sources: Sources): string {
  const credits = [onet && sources.onet?.attribution, noc && sources.noc?.attribution].filter(
    Boolean,
  );
  const adapted = `${credits.join('; ')}. Wovent adapted the occupational data; neither agency endorses Wovent. `;
  return `${credits.length > 0 ? adapted : ''}A role dossier does not certify model competence or grant execution permissions.`;
}

const section = (title: string, content: MarkupValue): Markup =>
  html`<section class="stack tight prose"><h3>${title}</h3>${content}</section>`;

const items = (entries: readonly MarkupValue[]): Markup[] =>
  entries.map((entry) => html`<li>${entry}</li>`);

const lawText = ({ name, text, url }: LawEntry, link: string, scope?: string): Markup =>
  html`<b>${name}</b>${scope && ` · ${scope}`}<p class="muted">${text} ${outsideLink(url, link)}</p>`;

function dossier(
  profile: DirectoryProfile,
  entry: RoleKnowledge,
  sources: Sources,
  laws: readonly LawEntry[],
): Markup {
  const links = sourceLinks(entry, sources);
  const assessments = entry.assessment.map(
    ({ id, question, rubric }) =>
      html`<div><b>${id}</b><p>${question}</p><p class="muted">Evidence rubric: ${rubric.join(' · ')}</p></div>`,
  );
  return html`<div>
      <b>${profile.name} · ${profile.title}</b>
      <p class="muted">${profile.industryTitle} · ${MATCH_LINES[entry.sourceMatchStatus]}</p>
    </div>
    ${section('Responsibilities', html`<p>${entry.responsibilities}</p>`)}
    ${section('Job-specific duties', html`<ol>${items(entry.jobDuties.slice(0, 12))}</ol>`)}
    ${section('Knowledge and skills', html`<ul>${items(entry.competencies.slice(0, 15))}</ul>`)}
    ${section('Three competency assessments', assessments)}
    ${section('Canadian legal and privacy responsibilities', [
      html`<p>All Wovent AI roles, including VESK, use the same Canadian compliance reference layer. Statutory applicability depends on the verified organization type, province and actual operations.</p>`,
      laws.map((law) => html`<div>${lawText(law, 'Official legal source')}</div>`),
    ])}
    ${section(
      'Occupational source references',
      links.length > 0
        ? html`<ul>${items(links)}</ul>`
        : html`<p class="muted">External occupation mapping has not passed source matching; expert review is required.</p>`,
    )}
    ${footnote(attribution(entry, sources))}`;
}

export function dossierDialog(page: WorkforcePage, profileId: string): Promise<void> {
  const profile = required(directoryPreset(profileId), 'Unknown role standard');
  const dialog = page.shell(`Professional training · ${profile.title}`);
  return dialog.load(
    'Loading source-linked duties, competencies and skill assessments…',
    {},
    async () => {
      const { roles, source } = await fetchCatalog();
      const entry = required(
        roles.find(({ roleId }) => roleId === profile.id),
        'No role training dossier',
      );
      const task = `${profile.title} ${profile.specialty}`;
      dialog.show(
        dossier(
          profile,
          entry,
          source,
          selectCanadianLaws({ organization: dialog.organization, task }),
        ),
      );
    },
  );
}

export function canadianLawsDialog(page: WorkforcePage): void {
  const dialog = page.shell('Canadian law & privacy · Wovent');
  const warnings = legalApplicabilityWarnings(dialog.organization);
  const laws = CANADIAN_LAW_ENTRIES.map((law) =>
    lawText(law, 'Official government reference', law.scope),
  );
  dialog.show(html`
    <p class="muted">These official, source-linked rules are shared by VESK and every AI employee. No legal reference gives permission to disclose data, send messages, file returns, or execute high-impact operations.</p>
    ${warnings.length > 0 && html`<div class="panel caution stack">${warnings.map((text) => html`<p>${text}</p>`)}</div>`}
    ${section(`Canadian statutes and regulatory guidance (${laws.length})`, html`<ol>${items(laws)}</ol>`)}
    ${footnote('For a breach, preserve evidence and contact your organization privacy officer. PIPEDA real-risk-of-significant-harm reporting requirements and BC PIPA guidance are legally distinct. Registered charity, tax, incorporation, payroll, youth safety and public-body classification require independent verification and qualified human oversight.')}
  `);
}
