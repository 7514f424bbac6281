// The dialog of the soap formula calculator. It saves nothing.

import { messageOf } from '../../common/text.js';
import { html } from '../../ui/markup.js';
import { closeButton, entered, footnote, submitButton } from '../../workforce/workbench/markup.js';
import { SETTING_FIELDS } from './fernwick-recipe-calculator/fields.js';
import {
  linesField,
  openResearchDialog,
  type ResearchContext,
  readLines,
} from './research-dialog.js';
import { calculateSoapFormula, type SoapFormulaResult } from './soap-formula.js';

const OILS_FIELD = linesField(
  'Oil weights — single 1000g, double 2000g, triple 3000g total. Enter either one 1000g base batch (automatically multiplied) or the entire run (1000g × batch count). One ingredient per line: Name | grams | alkali-specific SAP g/g | actual source | optional CAD/kg',
  'oils',
  {
    rows: 6,
    hint: 'Oil name | oil weight grams | supplier-specific SAP g/g | controlled source ID | optional CAD cost/kg',
  },
);

const readOilLines = (text: string) =>
  readLines(
    text,
    [4, 5],
    (line) =>
      `Oil line ${line}: use Name | grams | SAP g/g | supplier reference | optional cost/kg`,
  ).map(([name, grams, sapGramsPerGram, sapSource, costPerKg]) => ({
    name,
    grams,
    sapGramsPerGram,
    sapSource,
    costPerKg,
  }));

const summaryOf = (result: SoapFormulaResult) => ({
  resultType: result.status,
  lyeType: result.lyeType,
  batchCount: result.batchCount,
  inputOilMassBasis: result.oilMassBasis,
  totalRunOilsGrams: result.oilsGrams,
  oilGramsPerBatch: result.oilGramsPerBatch,
  applicableScentCapGrams: result.fragranceCapGrams,
  additionMassBasis: result.additionsMassBasis,
  lyeSolutionConcentrationBasis: result.lyeSolutionConcentrationBasis,
  actualActiveAlkaliConcentrationPercent: result.actualActiveAlkaliConcentrationPercent,
  actualCommercialMassConcentrationPercent: result.actualCommercialMassConcentrationPercent,
  companyScentCapGrams: result.fragranceCapGrams,
  theoreticalPureAlkaliGrams: result.theoreticalPureLyeGrams,
  targetPureAlkaliGrams: result.targetPureLyeGrams,
  actualAlkaliToWeighGrams: result.alkaliToWeighGrams,
  waterToWeighGrams: result.waterToWeighGrams,
  fragranceGrams: result.fragranceGrams,
  botanicalGrams: result.botanicalGrams,
  additivesGrams: result.otherAdditivesGrams,
  theoreticalPreCureGrams: result.theoreticalPreCureGrams,
  batchCostCAD: result.batchCostCAD,
  costPerPlannedUnitCAD: result.costPerPlannedUnitCAD,
  costEvidenceComplete: result.costsComplete,
  manufacturingApproved: false,
  warnings: result.reviewWarnings,
});

function calculate(data: FormData): string | object {
  try {
    const oils = readOilLines(entered(data, 'oils'));
    return summaryOf(calculateSoapFormula({ ...Object.fromEntries(data), oils }));
  } catch (error) {
    return `Research calculation blocked: ${messageOf(error)}`;
  }
}

export function openFernwickRecipeCalculator(context: ResearchContext): void {
  const dialog = openResearchDialog(context, {
    id: 'fernwickRecipeCalculator',
    notAllowed: 'Authorized Fernwick organization membership required',
    title: 'Fernwick · Soap Formula R&D Calculator',
    closeLabel: 'Close calculation',
    caution:
      'Research estimate only. Not a production formula, batch release, or substitute for the qualified Thistlewood Soap Studio. Every SAP, purity, input and outcome needs controlled source verification by the soap specialist and owner/QA.',
    // Their labels say "batch", and yet a triple one has them once.
    fields: html`${OILS_FIELD}${SETTING_FIELDS}${footnote('Enter labour and overhead for the entire run: they are counted once, however many batches it has.')}`,
    buttons: html`${closeButton('Close')}${submitButton('Calculate R&D estimate')}`,
  });
  dialog?.onSubmit((data) =>
    dialog.showResult(
      dialog.isAtHome() ? calculate(data) : 'Organization changed; calculation aborted',
    ),
  );
}
