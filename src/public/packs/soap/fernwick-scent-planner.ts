// The dialog in which up to three scents are tried on the sample's oils, and saved as a draft note.

import { isWriter } from '../../common/roles.js';
import { messageOf } from '../../common/text.js';
import { attempt, lineWriter } from '../../ui/dialogs.js';
import { html, type Markup } from '../../ui/markup.js';
import type { Commit } from '../../ui/page.js';
import { typingAround } from '../../ui/typing.js';
import {
  choiceField,
  entered,
  footnote,
  MESSAGE_LINE,
  submitButton,
} from '../../workforce/workbench/markup.js';
import {
  linesField,
  openResearchDialog,
  type ResearchContext,
  readLines,
} from './research-dialog.js';
import type { SampleScentBatch } from './scent-run/sample-run.js';
import {
  evaluateSoapScentRun,
  SCENT_CONCEPT_TRIPLE,
  type ScentResearchResult,
} from './scent-run.js';

const SAMPLES = SCENT_CONCEPT_TRIPLE.scentBatches;

const BATCH_COUNT_FIELD = choiceField(
  'Soap batch count',
  'batchCount',
  [
    ['1', 'Single — 1000 g oils, scent maximum 25 g'],
    ['2', 'Double — 2000 g oils, scent maximum 50 g'],
    ['3', 'Triple — 3000 g oils, scent maximum 75 g'],
  ],
  { chosen: '3' },
);

const scentSection = ({ name, components }: SampleScentBatch, index: number): Markup =>
  html`<fieldset class="stack tight" aria-label="Scent ${index + 1}">
    <h3>Scent ${index + 1}</h3>
    <label class="field">
      <span>Variant name</span>
      <input name="name${index}" value="${name}" required autocomplete="off" />
    </label>
    ${linesField('Components — Name | grams | documented supplier status', `components${index}`, {
      rows: 5,
      value: components
        .map((each) => `${each.name} | ${each.grams} | ${each.supplierSource}`)
        .join('\n'),
    })}
    ${footnote('Every individual 1000 g oil batch: no more than 25 g scent, including all scent components.')}
  </fieldset>`;

function evaluate(data: FormData): ScentResearchResult {
  const batchCount = Number(entered(data, 'batchCount'));
  const scentBatches = SAMPLES.slice(0, batchCount).map(({ id }, index) => ({
    id,
    name: entered(data, `name${index}`),
    components: readLines(
      entered(data, `components${index}`),
      [3],
      (line) => `Scent ${index + 1} component ${line}: expected Name | grams | supplier status`,
    ).map(([name, grams, supplierSource]) => ({ name, grams: Number(grams), supplierSource })),
  }));
  return evaluateSoapScentRun({ ...SCENT_CONCEPT_TRIPLE, batchCount, scentBatches });
}

const summaryOf = (result: ScentResearchResult) => ({
  companyType: result.companyClassification,
  batchCount: result.batchCount,
  totalFragranceG: result.fragranceTotalGrams,
  maximumAcrossSelectedBatchesG: result.fragranceCapGrams,
  remainingG: result.remainingFragranceAllowanceGrams,
  fragrancePercentOilBasis: result.fragranceOilBasisPercent,
  profiles: result.scentProfiles.map(({ name, scentTotalGrams, components }) => ({
    name,
    totalG: scentTotalGrams,
    components: components.map(({ material, grams }) => ({ material, grams })),
  })),
  aggregatedComponents: result.totalComponents,
  combinedOilsG: result.oilGramsTotal,
  calculatedNaOHG: result.combinedSoapCalculation.alkaliToWeighGrams,
  calculatedWaterG: result.combinedSoapCalculation.waterToWeighGrams,
  supplierValidated: false,
  manufacturingApproved: false,
  warnings: result.caution,
});

function researchNote(result: ScentResearchResult, organizationId: string) {
  const createdAt = new Date().toISOString();
  return {
    title: `Fernwick · Scent blend R&D draft · ${createdAt.slice(0, 10)}`,
    body: JSON.stringify(result, null, 2),
    companySector: 'Soap & Cosmetics',
    organizationId,
    recordType: 'scent-rd-draft',
    reviewState: 'research-not-approved',
    manufacturingApproved: false,
    templateReference: 'fw-cos-21',
    createdAt,
  };
}

export function openFernwickScentPlanner(
  context: ResearchContext & {
    readonly commit: Commit;
    readonly refreshRole: () => Promise<void>;
  },
): void {
  const { getRole, notify, commit, refreshRole } = context;
  const opened = openResearchDialog(context, {
    id: 'fernwickScentPlanner',
    notAllowed: 'Fernwick business membership required',
    title: 'Fernwick · Soap Scent Formulation',
    closeLabel: 'Close',
    caution:
      'Fernwick is a soap and cosmetics business. Select single (1000g oils / 25g scent cap), double (2000g / 50g), or triple (3000g / 75g). Unverified concept scents are not approved for manufacturing; product-specific IFRA and allergen evidence is required.',
    fields: html`${BATCH_COUNT_FIELD}<div class="scents">${SAMPLES.map(scentSection)}</div>`,
    buttons: html`<button type="button" data-save disabled>Save validated R&amp;D draft to company notes</button>
      ${submitButton('Validate selected scent formulas')}${MESSAGE_LINE}`,
  });
  if (!opened) return;
  const dialog = opened;
  const saveButton = dialog.part('[data-save]', HTMLButtonElement);
  const batchCount = dialog.part('select', HTMLSelectElement);
  const say = lineWriter(dialog.part('[role="alert"]', HTMLElement));
  /** Only ever the result of exactly what the form holds now. */
  let validated: ScentResearchResult | null = null;

  function keep(result: ScentResearchResult | null): void {
    validated = result;
    saveButton.disabled = !result;
  }

  async function save(): Promise<boolean> {
    await refreshRole();
    const result = validated;
    if (!result || !dialog.isAtHome() || !isWriter(getRole())) {
      throw new Error('A valid current company formulation is required');
    }
    const note = researchNote(result, dialog.organizationId);
    const isStored = await commit('note', crypto.randomUUID(), note);
    dialog.close();
    if (isStored) notify('Scent draft saved to Fernwick company notes for qualified review');
    return isStored;
  }

  dialog.form.addEventListener('input', () => {
    keep(null);
    dialog.form.querySelectorAll('fieldset').forEach((section, index) => {
      section.disabled = index >= Number(batchCount.value);
      section.hidden = section.disabled;
    });
  });
  dialog.onSubmit((data) => {
    say('');
    if (!dialog.isAtHome()) {
      const refusal = 'Company context changed; reload before calculation';
      say(refusal);
      return notify(refusal, 'failure');
    }
    try {
      const result = evaluate(data);
      keep(result);
      dialog.showResult(summaryOf(result));
    } catch (error) {
      keep(null);
      dialog.showResult(`Scent research calculation rejected: ${messageOf(error)}`);
    }
  });
  saveButton.addEventListener(
    'click',
    () =>
      void attempt(saveButton, say, () => typingAround(dialog.form)?.saving(save), notify).then(
        () => keep(validated),
      ),
  );
}
