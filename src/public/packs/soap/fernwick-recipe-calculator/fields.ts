// The calculator's settings. Each field has the name under which the formula takes it.

import { html, type Markup } from '../../../ui/markup.js';
import { type Choice, choiceField } from '../../../workforce/workbench/markup.js';
import type { SoapFormulaInput } from '../soap-formula.js';

interface NumberRules {
  readonly min: number;
  readonly max?: number;
  readonly step?: number;
  readonly required?: boolean;
  readonly value?: number;
  readonly hint?: string;
}

/** The first option of a choice is its default. */
type Field = readonly [name: keyof SoapFormulaInput, label: string, kind: NumberRules | Choice[]];

const OPTIONAL = { min: 0, hint: 'Optional' };
const reviewed = (min: number, max: number, hint = 'Reviewed target'): NumberRules => ({
  min,
  max,
  required: true,
  hint,
});

const FIELDS: readonly Field[] = [
  [
    'lyeType',
    'Alkali type',
    [
      ['NaOH', 'NaOH · bar soap'],
      ['KOH', 'KOH · liquid soap'],
    ],
  ],
  ['superfatPercent', 'Superfat / alkali discount %', reviewed(0, 30)],
  ['lyePurityPercent', 'Alkali supplier purity %', reviewed(50, 100, 'Supplier COA value')],
  ['lyeConcentrationPercent', 'Alkali solution concentration %', reviewed(10, 60)],
  [
    'batchCount',
    'Batch count',
    [
      ['1', 'Single — 1000g oils / 25g scent max'],
      ['2', 'Double — 2000g oils / 50g scent max'],
      ['3', 'Triple — 3000g oils / 75g scent max'],
    ],
  ],
  [
    'oilMassBasis',
    'Input oil weights',
    [
      ['auto', 'Auto recognize 1000g per batch or run total'],
      ['per-batch', 'Every oil gram entry is for one 1000g batch'],
      ['run-total', 'Oil grams already total the entire run'],
    ],
  ],
  [
    'additionsMassBasis',
    'Botanical/additive gram basis',
    [
      ['', 'Match oil weight basis'],
      ['per-batch', 'Per 1000g oil batch'],
      ['run-total', 'Full run totals'],
    ],
  ],
  [
    'lyeSolutionConcentrationBasis',
    'Lye concentration basis',
    [
      ['commercial-as-supplied', 'Commercial NaOH as weighed'],
      ['active-alkali', 'Active pure NaOH'],
    ],
  ],
  ['fragrancePercent', 'Fragrance % of oils', { min: 0, max: 20, value: 0 }],
  ['botanicalGrams', 'Botanical addition g', OPTIONAL],
  ['otherAdditivesGrams', 'Functional additives g', OPTIONAL],
  ['plannedUnits', 'Planned saleable units for entire run', { ...OPTIONAL, min: 1, step: 1 }],
  ['lyeCostPerKg', 'Alkali cost CAD / kg', OPTIONAL],
  ['fragranceCostPerKg', 'Fragrance cost CAD / kg', OPTIONAL],
  ['botanicalCostPerKg', 'Botanical cost CAD / kg', OPTIONAL],
  ['additiveCostPerKg', 'Additives cost CAD / kg', OPTIONAL],
  ['packagingCostPerUnit', 'Packaging cost CAD / unit', OPTIONAL],
  ['labourCost', 'Labour cost CAD / batch', OPTIONAL],
  ['overheadCost', 'Overhead CAD / batch', OPTIONAL],
];

function numberField(label: string, name: string, rules: NumberRules): Markup {
  const { min, max, step = 0.01, required, value, hint } = rules;
  return html`<label class="field">
    <span>${label}</span>
    <input type="number" name="${name}" min="${min}" max="${max}" step="${step}" value="${value}"
      placeholder="${hint}" ${required && html`required`} />
  </label>`;
}

export const SETTING_FIELDS: Markup = html`<div class="field-columns">
  ${FIELDS.map(([name, label, kind]) =>
    Array.isArray(kind) ? choiceField(label, name, kind) : numberField(label, name, kind),
  )}
</div>`;
