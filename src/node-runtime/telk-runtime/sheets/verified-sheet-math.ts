// Computes the formulas of a sheet's authenticated sample. The report is hashed, stored and computed
// again by others, so equal samples must give equal bytes.

import { fieldsOf } from '../../../public/common/fields.js';
import { deepFreeze } from '../../../public/common/frozen.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { type Infer, is, read } from '../../../public/common/shapes.js';
import { sha256Hex } from '../../common/digests.js';
import { isRefusal } from '../../common/refusal.js';
import { VESK_WORK_CONTEXT_SCHEMA } from '../work-basis/organization-work-context.js';
import { snapshotFields } from '../work-basis/snapshot.js';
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

const unauthenticated = () =>
  refuse(403, 'authenticated current organization spreadsheet context required');

const SheetContext = is.object({
  schema: is.oneOf(VESK_WORK_CONTEXT_SCHEMA),
  sourceType: is.oneOf('sheet'),
  organizationId: isUuidInAnyCase,
  sourceId: isUuidInAnyCase,
  writerUserId: isUuidInAnyCase,
  sourceSha256: is.text(),
  excerpt: is.text(),
});

/** The sample's cells by address, in its order; the sample must be the one that the context names. */
function readCells(context: Infer<typeof SheetContext>): ReadonlyMap<string, string> {
  const otherSample = () => refuse(403, 'source snapshot identity or bounded cell list invalid');
  const { cells: listed } = snapshotFields(context, {
    digest: unauthenticated,
    json: () => failure('source snapshot not valid JSON'),
    identity: otherSample,
  });
  if (!Array.isArray(listed) || listed.length > MAX_CELLS) throw otherSample();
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
export function calculateVerifiedSheet({ sourceContext }: { readonly sourceContext: unknown }) {
  const context = read(SheetContext, sourceContext, unauthenticated);
  const cells = readCells(context);
  const cellValue = cellReader(cells);
  const calculatedFormulas = [];
  const unsupportedOrInvalid = [];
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

export type SheetMathReport = ReturnType<typeof calculateVerifiedSheet>;
