// A second calculator for the authenticated sample of a sheet. It exists to catch mistakes of the
// primary one, so it works by another method and shares none of its code.

import { fieldsOf } from '../../../public/common/fields.js';
import { deepFreeze } from '../../../public/common/frozen.js';
import { messageOf, parseJson } from '../../../public/common/text.js';
import { sha256Hex } from '../../common/digests.js';
import { VESK_WORK_CONTEXT_SCHEMA } from '../work-basis/organization-work-context.js';
import {
  isAddress,
  isWithinBound,
  makeCellReader,
  readAddress,
} from './independent-sheet-engine/evaluation.js';
import { classify, failure, type IssueClass } from './independent-sheet-engine/failure.js';

export const INDEPENDENT_SHEET_ENGINE_SCHEMA = 'krt.telk.independent-rpn-sheet-engine.v1';

const ENGINE = 'independent-shunting-yard-ast-v1';
const MAX_CELLS = 24;
const MAX_CELL_TEXT = 250;
/** How far two sound calculators may be apart, relative to values above 1. */
const TOLERANCE = 1e-10;

interface FormulaRow {
  readonly address: string;
  readonly formulaSha256: string;
}

/** The primary calculator's results as they come out of a stored audit. */
interface PrimarySheetResults {
  readonly sourceSha256: string;
  readonly evaluatedCellCount: number;
  readonly formulaCount: number;
  readonly calculatedFormulas: readonly (FormulaRow & { readonly computedValue: unknown })[];
  readonly unsupportedOrInvalid: readonly (FormulaRow & { readonly reason: unknown })[];
}

/** The cells' trimmed texts by address, in the order of the sample. */
function readCells(cells: readonly unknown[]): ReadonlyMap<string, string> {
  const texts = new Map<string, string>();
  for (const cell of cells) {
    const { address, value } = fieldsOf(cell);
    if (
      typeof address !== 'string' ||
      !isAddress(address) ||
      texts.has(address) ||
      typeof value !== 'string' ||
      value.length > MAX_CELL_TEXT ||
      Array.from(value).some((character) => character < ' ')
    ) {
      throw failure('invalid, duplicate or untrusted cell');
    }
    // Refuses a column beyond the last one.
    readAddress(address);
    texts.set(address, value.trim());
  }
  return texts;
}

function readSample(sourceContext: unknown) {
  const context = fieldsOf(sourceContext);
  const { excerpt, sourceSha256, organizationId, sourceId } = context;
  if (
    context.schema !== VESK_WORK_CONTEXT_SCHEMA ||
    context.sourceType !== 'sheet' ||
    typeof excerpt !== 'string' ||
    typeof sourceSha256 !== 'string' ||
    sha256Hex(excerpt) !== sourceSha256
  ) {
    throw failure('verified current source context required');
  }
  const parsed = parseJson(excerpt);
  if (parsed === undefined) throw failure('invalid source snapshot JSON');
  const snapshot = fieldsOf(parsed);
  const { cells } = fieldsOf(snapshot.fields);
  if (
    typeof organizationId !== 'string' ||
    typeof sourceId !== 'string' ||
    ['schema', 'organizationId', 'sourceId', 'sourceType', 'writerUserId'].some(
      (field) => snapshot[field] !== context[field],
    ) ||
    !Array.isArray(cells) ||
    cells.length > MAX_CELLS
  ) {
    throw failure('authenticated source identity or cells invalid');
  }
  return { sourceSha256, organizationId, sourceId, texts: readCells(cells) };
}

/** Computes every formula of a sheet's verified work context. Equal samples give equal proofs. */
export function calculateIndependentSheet({ sourceContext }: { readonly sourceContext: unknown }) {
  const { sourceSha256, organizationId, sourceId, texts } = readSample(sourceContext);
  const valueOf = makeCellReader(texts);
  const computed = [];
  const issues = [];
  for (const [address, text] of texts) {
    if (!text.startsWith('=')) continue;
    const row = { address, formulaSha256: sha256Hex(text) };
    try {
      computed.push({ ...row, value: valueOf(address) });
    } catch (error) {
      issues.push({ ...row, reasonClass: classify(messageOf(error)) });
    }
  }
  // The digest is taken over the fields in this order.
  const proof = {
    schema: INDEPENDENT_SHEET_ENGINE_SCHEMA,
    sourceSha256,
    organizationId,
    sourceId,
    engine: ENGINE,
    sampleCellCount: texts.size,
    computed,
    issues,
    professionalCompetenceCertified: false,
    externalActionsExecuted: false,
  } as const;
  return deepFreeze({ ...proof, proofSha256: sha256Hex(JSON.stringify(proof)) });
}

const byAddress = <Row extends FormulaRow>(rows: readonly Row[]): ReadonlyMap<string, Row> =>
  new Map(rows.map((row) => [row.address, row]));

function valuesAgree(primary: unknown, independent: number): boolean {
  if (typeof primary !== 'number' || !isWithinBound(primary)) return false;
  const size = Math.max(1, Math.abs(primary), Math.abs(independent));
  return Math.abs(primary - independent) <= TOLERANCE * size;
}

/** Whether both mean the same failure, for the kinds that both calculators name alike. */
const reasonsAgree = (reason: string, reasonClass: IssueClass): boolean =>
  !['division-by-zero', 'cyclic-reference', 'missing-reference'].includes(reasonClass) ||
  classify(reason) === reasonClass;

/** Throws unless the primary calculator's results are what this one finds too. */
export function verifyIndependentSheetAgainstPrimary({
  sourceContext,
  primary,
}: {
  readonly sourceContext: unknown;
  readonly primary: PrimarySheetResults | null | undefined;
}) {
  const proof = calculateIndependentSheet({ sourceContext });
  const { computed, issues } = proof;
  if (
    primary?.sourceSha256 !== proof.sourceSha256 ||
    primary.evaluatedCellCount !== proof.sampleCellCount ||
    primary.formulaCount !== computed.length + issues.length
  ) {
    throw failure('primary audit metadata disagrees with independent calculator');
  }
  const primaryValues = byAddress(primary.calculatedFormulas);
  const primaryIssues = byAddress(primary.unsupportedOrInvalid);
  if (primaryValues.size !== computed.length || primaryIssues.size !== issues.length) {
    throw failure('independent formula success and error partitions disagree');
  }
  for (const { address, formulaSha256, value } of computed) {
    const row = primaryValues.get(address);
    if (row?.formulaSha256 !== formulaSha256 || !valuesAgree(row.computedValue, value)) {
      throw failure(`independent calculated formula disagreement at ${address}`);
    }
  }
  for (const { address, formulaSha256, reasonClass } of issues) {
    const row = primaryIssues.get(address);
    if (row?.formulaSha256 !== formulaSha256 || typeof row.reason !== 'string') {
      throw failure(`independent error classification disagreement at ${address}`);
    }
    if (!reasonsAgree(row.reason, reasonClass)) {
      throw failure(`independent formula error semantics disagree at ${address}`);
    }
  }
  return Object.freeze({
    independentCalculationPassed: true,
    proofSha256: proof.proofSha256,
    engine: proof.engine,
    computedFormulaCount: computed.length,
    issuesCount: issues.length,
  });
}
