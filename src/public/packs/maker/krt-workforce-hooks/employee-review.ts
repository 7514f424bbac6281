// What the owner reviews of one employee, and how that is drawn.

import { textOf } from '../../../common/text.js';
import type { MaterializedRecord } from '../../../log/core.js';
import { html, type Markup } from '../../../ui/markup.js';
import { TRAINING_AREAS } from '../../../workforce/ai-directory.js';
import { EVERYBODYS_PROVENANCE } from '../../../workforce/vouched.js';
import {
  actions,
  caution,
  checkField,
  closeButton,
  footnote,
  pressButton,
} from '../../../workforce/workbench/markup.js';
import { isPending, nameOf, type Roster } from '../../../workforce/workbench/roster.js';
import {
  KRT_ADVANCED_PACK,
  KRT_WORKFORCE_PACK,
  policySourceKey,
  roleSourceKey,
} from '../pack-ids.js';

const PACKS: readonly unknown[] = [KRT_WORKFORCE_PACK, KRT_ADVANCED_PACK];
const FEWEST_LESSONS = 5;

const packOf = ({ values }: MaterializedRecord): number => PACKS.indexOf(values.packVersion);
const moduleOf = ({ values }: MaterializedRecord): number =>
  TRAINING_AREAS.findIndex(({ id }) => id === values.moduleId);

export type EmployeeReview = ReturnType<typeof reviewOf>;

export function reviewOf({ employees, training, knowledge }: Roster, name: string) {
  const employee = employees.find((each) => nameOf(each) === name);
  const id = employee?.id ?? '';
  const lessons = training
    .filter((lesson) => lesson.values.employeeId === id && packOf(lesson) >= 0)
    .sort((a, b) => packOf(a) - packOf(b) || moduleOf(a) - moduleOf(b));
  const ownKnowledge = knowledge.filter(
    ({ values }) => values.employeeId === id && values.provenance !== EVERYBODYS_PROVENANCE,
  );
  const sourceMaps = ownKnowledge.filter(
    ({ values }) =>
      values.krtTrainingKnowledgeKey === roleSourceKey(id) ||
      values.krtAdvancedSourceKey === policySourceKey(id),
  );
  return {
    name,
    role: textOf(employee?.values.role) || 'Employee',
    lessons,
    sourceMaps,
    pending: [...lessons, ...sourceMaps].filter(isPending),
  };
}

function section(
  record: MaterializedRecord,
  texts: { readonly title: string; readonly source: string; readonly consent: string },
  isOpen = false,
): Markup {
  // The title is approved with the rest, and employees read it too.
  const { reviewState, title, content } = record.values;
  return html`<details class="fold" ${isOpen && html`open`}>
    <summary>${texts.title} · ${textOf(reviewState)}</summary>
    <div class="stack">
      ${textOf(title) && html`<b>${textOf(title)}</b>`}
      <div class="output" tabindex="0">${textOf(content)}</div>
      ${footnote(texts.source)}
      ${isPending(record) && checkField(texts.consent, 'reviewed', record.id)}
    </div>
  </details>`;
}

function lessonSection(lesson: MaterializedRecord, position: number): Markup {
  const { moduleId, packVersion, sourceRef } = lesson.values;
  const kind = packVersion === KRT_ADVANCED_PACK ? 'Company source evidence' : 'Role teaching';
  const texts = {
    title: `${textOf(moduleId)} · ${kind}`,
    source: `Sources: ${textOf(sourceRef)}`,
    consent: 'I reviewed this teaching material and its source boundary',
  };
  return section(lesson, texts, position === 0);
}

const sourceMapSection = (map: MaterializedRecord): Markup =>
  section(map, {
    title: `Company source map · ${map.values.krtAdvancedSourceKey ? 'Policy/evidence' : 'Role'}`,
    source:
      textOf(map.values.reference) ||
      'Private binder source hashes only; original text not part of AI training',
    consent: 'I inspected this source map and its permission limits',
  });

export function reviewMarkup({ name, role, lessons, sourceMaps }: EmployeeReview): Markup {
  const pending = lessons.filter(isPending).length;
  const isUntouched = lessons.length >= FEWEST_LESSONS && pending === lessons.length;
  return html`<div class="section-heading">
      <h3>${name} — ${role}</h3>
      <p class="muted">${lessons.length} lessons · ${pending} pending source reviews. External tools and professional certification remain unapproved.</p>
    </div>
    <div class="stack tight">${lessons.map(lessonSection)}${sourceMaps.map(sourceMapSection)}</div>
    ${caution('Approval makes source text eligible for scoped AI retrieval; it does not test model competence, update model weights, approve tax/legal/medical decisions, or confer service permissions.')}
    ${
      !isUntouched &&
      html`<p class="muted">Review state is partially approved or complete. Use each learning record’s individual review control for partial changes.</p>`
    }
    ${actions(
      closeButton('Close'),
      isUntouched &&
        pressButton('approve', `Approve ${pending} reviewed lessons and source maps`, 'primary'),
    )}`;
}
