// The owner's review of the packs' teaching, one employee at a time and with one approval for each.

import { compareTexts } from '../../../common/text.js';
import type { MaterializedRecord } from '../../../log/core.js';
import { html } from '../../../ui/markup.js';
import type { Change } from '../../../ui/page.js';
import { show } from '../../../ui/render.js';
import type { WorkforcePage } from '../../../workforce/ai-workforce/page.js';
import { approvalOf } from '../../../workforce/vouched.js';
import { choiceField } from '../../../workforce/workbench/markup.js';
import { nameOf } from '../../../workforce/workbench/roster.js';
import { KRT_ADVANCED_PACK } from '../pack-ids.js';
import { type EmployeeReview, reviewMarkup, reviewOf } from './employee-review.js';

const NOT_ALL_CHECKED =
  'Inspect and check all lessons and source maps, including original-source boundaries, before approving.';

const introduction = (hasPolicyLessons: boolean): string =>
  (hasPolicyLessons
    ? "Review each KRT employee's five role lessons, three audited corporate-source lessons and two source maps."
    : "Review each KRT employee's five role lessons and source map.") +
  ' Originals remain owner-local. Approval only permits verified teaching retrieval; it does not certify competence or grant external powers.';

const approvalChange = ({ type, id, values }: MaterializedRecord, reviewedAt: string): Change => ({
  entityType: type,
  entityId: id,
  patch: {
    ...approvalOf(values),
    reviewedAt,
    reviewerRole: 'owner',
    reviewedMethod: 'explicit-KRT-owner-source-and-scope-review',
    ...(type === 'ai-training'
      ? {
          modelWeightsUpdated: false,
          professionallyCertified: false,
          externalActionsAuthorized: false,
        }
      : {
          professionalCertification: false,
          externalActionsAuthorized: false,
          approvedForAIAccess: true,
        }),
  },
});

/** What an approval would cover, as one text. */
const scopeOf = ({ pending }: EmployeeReview): string =>
  JSON.stringify(
    Array.from(pending, ({ id, values }) => JSON.stringify([id, values.content])).sort(),
  );

export async function reviewKRTCompanyTraining(page: WorkforcePage): Promise<void> {
  const isOwner = (): boolean => page.isMaker() && page.getRole() === 'owner';
  if (!isOwner())
    return page.notify('Only the KRT organization owner may approve company teaching', 'failure');
  const dialog = page.shell('KRT employee training · owner source review');

  async function approve(shown: EmployeeReview, form: HTMLFormElement): Promise<void> {
    const checked = new FormData(form).getAll('reviewed');
    if (!shown.pending.every(({ id }) => checked.includes(id))) return dialog.say(NOT_ALL_CHECKED);
    if (!isOwner()) return dialog.say('Registered KRT owner approval required');
    // Another device may have rejected or rewritten a lesson while the owner was reading it.
    if (scopeOf(reviewOf(page.roster(), shown.name)) !== scopeOf(shown)) {
      review(shown.name);
      return dialog.say(NOT_ALL_CHECKED);
    }
    const reviewedAt = new Date().toISOString();
    if (await page.commitBatch(shown.pending.map((record) => approvalChange(record, reviewedAt)))) {
      page.notify(`${shown.name} company teaching approved for scoped retrieval`);
    }
    if (!dialog.isShown()) return;
    // The pressed button disappears with the approval. The focus moves to the list in which the
    // next employee is chosen.
    const selector = dialog.part('select', HTMLSelectElement);
    review(selector.value);
    selector.focus();
  }

  function review(name: string): void {
    if (!dialog.isAtHome()) return dialog.close();
    const form = dialog.part('form', HTMLFormElement);
    const shown = reviewOf(page.roster(), name);
    show(form, reviewMarkup(shown));
    dialog.onPress('approve', () => approve(shown, form), { quiet: true });
  }

  await dialog.load('Loading all KRT company training records…', {}, async () => {
    const { employees, training } = page.roster();
    const names = employees.map(nameOf).sort(compareTexts);
    const hasPolicyLessons = training.some(
      ({ values }) => values.packVersion === KRT_ADVANCED_PACK,
    );
    dialog.show(html`<p>${introduction(hasPolicyLessons)}</p>
      ${choiceField(
        'Choose KRT employee to review',
        'employee',
        names.map((name) => [name, name]),
      )}
      <form class="stack training-review"></form>`);
    const selector = dialog.part('select', HTMLSelectElement);
    selector.addEventListener('change', () => review(selector.value));
    dialog
      .part('form', HTMLFormElement)
      .addEventListener('submit', (event) => event.preventDefault());
    review(selector.value);
  });
}
