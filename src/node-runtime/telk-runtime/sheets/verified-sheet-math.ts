// Computes the formulas of a sheet's authenticated sample. The report is hashed, stored and computed
// again by others, so equal samples must give equal bytes.

import { fieldsOf } from '../../../public/common/fields.js';
import { deepFreeze } from '../../../public/common/frozen.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { parseJson } from '../../../public/common/text.js';
import { sha256Hex } from '../../common/digests.js';
import { isRefusal } from '../../common/refusal.js';
import { VESK_WORK_CONTEXT_SCHEMA } from '../work-basis/organization-work-context.js';
import {
  cellReader,
  failure,
  isAddress,
  readAddress,
  refuse,
} from './verified-sheet-math/formula.js';

export const SHEET_MATH_SCHEMA = 'krt.telk.verified-sheet-math.v1';

const MAX_CELLS = 24;
const MAX_CELL_TEXT = 250;
const MAX_REASON = 145;
/** U+0000 to U+001F; unlike in prose, a tab or a line break counts too. */
const CONTROL_CHARACTER = /(?![\u007f-\u009f])\p{Cc}/u;

interface CalculatedFormula {
  readonly address: string;
  readonly formulaSha256: string;
  readonly computedValue: number;
  readonly state: 'computed-bounded';
}

interface FormulaIssue {
  readonly address: string;
  readonly formulaSha256: string;
  readonly reason: string;
  readonly state: 'requires-human-review';
}

export interface SheetMathReport {
  readonly schema: typeof SHEET_MATH_SCHEMA;
  readonly organizationId: string;
  readonly sourceId: string;
  readonly sourceSha256: string;
  readonly writerUserId: string;
  readonly evaluatedCellCount: number;
  readonly formulaCount: number;
  readonly calculatedFormulas: readonly CalculatedFormula[];
  readonly unsupportedOrInvalid: readonly FormulaIssue[];
  readonly supportedSyntax: string;
  readonly sampleOnly: true;
  readonly fullSheetIndependentlyVerified: false;
  readonly approvedCellsWritten: 0;
  readonly ownerApprovalRequired: true;
  readonly independentProfessionalQualification: false;
  readonly financialOrTaxCorrectnessCertified: false;
  readonly externalActionsExecuted: false;
  readonly reportSha256: string;
}

interface SheetContext {
  readonly organizationId: string;
  readonly sourceId: string;
  readonly writerUserId: string;
  readonly sourceSha256: string;
  readonly excerpt: string;
}

function readContext(value: unknown): SheetContext {
  const { schema, sourceType, organizationId, sourceId, writerUserId, sourceSha256, excerpt } =
    fieldsOf(value);
  if (
    schema !== VESK_WORK_CONTEXT_SCHEMA ||
    sourceType !== 'sheet' ||
    !isUuidInAnyCase(organizationId) ||
    !isUuidInAnyCase(sourceId) ||
    !isUuidInAnyCase(writerUserId) ||
    typeof excerpt !== 'string' ||
    typeof sourceSha256 !== 'string' ||
    sha256Hex(excerpt) !== sourceSha256
  ) {
    throw refuse(403, 'authenticated current organization spreadsheet context required');
  }
  return { organizationId, sourceId, writerUserId, sourceSha256, excerpt };
}

/** The sample's cells by address, in its order; the sample must be the one that the context names. */
function readCells(context: SheetContext): ReadonlyMap<string, string> {
  const parsed = parseJson(context.excerpt);
  if (parsed === undefined) throw failure('source snapshot not valid JSON');
  const snapshot = fieldsOf(parsed);
  const { cells: listed } = fieldsOf(snapshot.fields);
  if (
    snapshot.schema !== VESK_WORK_CONTEXT_SCHEMA ||
    snapshot.sourceType !== 'sheet' ||
    snapshot.organizationId !== context.organizationId ||
    snapshot.sourceId !== context.sourceId ||
    snapshot.writerUserId !== context.writerUserId ||
    !Array.isArray(listed) ||
    listed.length > MAX_CELLS
  ) {
    throw refuse(403, 'source snapshot identity or bounded cell list invalid');
  }
  const cells = new Map<string, string>();
  for (const cell of listed) {
    const { address, value } = fieldsOf(cell);
    if (
      typeof address !== 'string' ||
      !isAddress(address) ||
      typeof value !== 'string' ||
      value.length > MAX_CELL_TEXT ||
      cells.has(address) ||
      CONTROL_CHARACTER.test(value)
    ) {
      throw failure('malformed, duplicate or unverified spreadsheet cell');
    }
    // Refuses a column beyond the last one.
    readAddress(address);
    cells.set(address, value.trim());
  }
  return cells;
}

/** Evaluates every formula of the sample, or says why it could not be. Nothing is written. */
export function calculateVerifiedSheet({
  sourceContext,
}: {
  readonly sourceContext: unknown;
}): SheetMathReport {
  const context = readContext(sourceContext);
  const cells = readCells(context);
  const cellValue = cellReader(cells);
  const calculatedFormulas: CalculatedFormula[] = [];
  const unsupportedOrInvalid: FormulaIssue[] = [];
  for (const [address, text] of cells) {
    if (!text.startsWith('=')) continue;
    const formulaSha256 = sha256Hex(text);
    try {
      const computedValue = cellValue(address);
      calculatedFormulas.push({ address, formulaSha256, computedValue, state: 'computed-bounded' });
    } catch (error) {
      if (!isRefusal(error)) throw error;
      const reason = error.message.slice(0, MAX_REASON);
      unsupportedOrInvalid.push({ address, formulaSha256, reason, state: 'requires-human-review' });
    }
  }
  const report = {
    schema: SHEET_MATH_SCHEMA,
    organizationId: context.organizationId,
    sourceId: context.sourceId,
    sourceSha256: context.sourceSha256,
    writerUserId: context.writerUserId,
    evaluatedCellCount: cells.size,
    formulaCount: calculatedFormulas.length + unsupportedOrInvalid.length,
    calculatedFormulas,
    unsupportedOrInvalid,
    supportedSyntax: 'bounded arithmetic, cell references, SUM, AVERAGE, MIN, MAX',
    sampleOnly: true,
    fullSheetIndependentlyVerified: false,
    approvedCellsWritten: 0,
    ownerApprovalRequired: true,
    independentProfessionalQualification: false,
    financialOrTaxCorrectnessCertified: false,
    externalActionsExecuted: false,
  } as const;
  return deepFreeze({ ...report, reportSha256: sha256Hex(JSON.stringify(report)) });
}
