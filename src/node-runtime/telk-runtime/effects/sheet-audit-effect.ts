// An analyst's audit of a sheet's authenticated sample. It is stored and read back before it is
// signed, so that the signature covers the very bytes on disk. No cell is ever changed.

import { type Fields, fieldsOf } from '../../../public/common/fields.js';
import { ANALYST_ROLES } from '../../../public/workforce/named-employees.js';
import { removeFile } from '../../common/files.js';
import { refusalsOf } from '../../common/refusal.js';
import { hasStopMarker } from '../../common/stop-marker.js';
import { resultDigest } from '../../workforce/node-authority.js';
import type { LoadedOrganization, LoadOrganization } from '../../workspace/organization-loader.js';
import { calculateVerifiedSheet, type SheetMathReport } from '../sheets/verified-sheet-math.js';
import type { VerifiedWorkContext } from '../work-basis/organization-work-context.js';
import { taskFile } from './shared/evidence-files.js';
import {
  currentSource,
  mayOrderPinned,
  mayReview,
  type PinnedOrder,
  requirePinnedWork,
} from './shared/present-rights.js';
import type { Wording } from './shared/sealed-file.js';
import { SEALED_STORES } from './shared/sealed-stores.js';
import { claimedReceipt, proveWorklog, sole, worklogsOfStep } from './shared/signed-work.js';
import { requireGrants, skillResult, type TaskRequest, withSkillJob } from './shared/skill.js';

const STORE = SEALED_STORES.audits;
export const SHEET_AUDIT_EFFECT_SCHEMA = STORE.schema;

const refuse = refusalsOf('TELK_SHEET_EFFECT');

const PINNED_SHEET = {
  roles: ANALYST_ROLES,
  refuse,
  notAllowed: 'current approved spreadsheet specialist, manager and pinned assignment required',
  sourceChanged: 'source spreadsheet changed or lost authenticated scope; replan',
};

const NOT_AS_WRITTEN = 'persisted spreadsheet audit failed AES-GCM read-back';
const READ_BACK: Wording = {
  refuse: (text) => refuse(502, text),
  identity: 'persisted audit metadata or ciphertext verification failed',
  authentication: NOT_AS_WRITTEN,
  content: NOT_AS_WRITTEN,
};

const STORED: Wording = {
  refuse: (text) => refuse(409, text),
  identity: 'audit organization or task identity mismatch',
  ciphertext: 'audit ciphertext tampered',
  plaintext: 'audit plaintext digest mismatch',
  content: 'audited spreadsheet effect content malformed',
};

/** Where audits lie, and how their organization is read. */
export interface SheetServices {
  readonly root: string;
  readonly loadOrganization: LoadOrganization;
}

const auditRecord = (order: PinnedOrder, analysis: SheetMathReport) => ({
  schema: SHEET_AUDIT_EFFECT_SCHEMA,
  organizationId: order.organizationId,
  employeeId: order.employeeId,
  assignmentId: order.assignmentId,
  graphTaskId: order.graphTaskId,
  sourceId: analysis.sourceId,
  sourceSha256: analysis.sourceSha256,
  writerUserId: analysis.writerUserId,
  auditedAt: new Date().toISOString(),
  analysis,
  reviewState: 'pending-independent-human-review',
  userSheetCellsModified: 0,
  ownerApprovalRequired: true,
  professionalCompetenceCertified: false,
  externalActionsExecuted: false,
});

type SheetAuditRecord = ReturnType<typeof auditRecord>;

const signedResult = (file: Fields, analysis: SheetMathReport) => ({
  schema: SHEET_AUDIT_EFFECT_SCHEMA,
  auditSha256: file.auditSha256,
  ciphertextSha256: file.signedOriginalCiphertextSha256 ?? file.ciphertextSha256,
  sourceSha256: file.sourceSha256,
  evaluatedCellCount: analysis.evaluatedCellCount,
  auditedFormulaCount: analysis.formulaCount,
  effectsExecuted: true,
  humanApprovalPending: true,
  professionalCompetenceCertified: false,
});

function auditText(report: SheetMathReport, auditSha256: string): string {
  const { calculatedFormulas: calculated, unsupportedOrInvalid: issues } = report;
  const outputs = calculated.map(({ address, computedValue }) => `- ${address}: ${computedValue}`);
  const reasons = issues.map(({ address, reason }) => `- ${address}: ${reason}`);
  return [
    'VESK VERIFIED SPREADSHEET AUDIT — REAL ENCRYPTED INTERNAL TOOL',
    `Source sheet: ${report.sourceId}`,
    `Exact authenticated snapshot SHA-256: ${report.sourceSha256}`,
    `Encrypted audit SHA-256: ${auditSha256}`,
    `Verified sample: ${report.evaluatedCellCount} source-authenticated cells.`,
    `Formula checks: ${calculated.length} calculated, ${issues.length} unsupported/invalid.`,
    'Calculated outputs:',
    outputs.slice(0, 9).join('\n') || 'No supported formulas present.',
    'Issues for the human reviewer:',
    reasons.slice(0, 8).join('\n') || 'No issues in supported sampled syntax.',
    'This audit covers a bounded sample ONLY, not a complete financial model.',
    'No sheet cell changed; user must approve any correction or future action.',
    'No professional/accounting competence certified; no external operation.',
  ].join('\n');
}

/** Writes nothing, so the graph runner also tries it to choose a step's skill. */
export function analyseSheet(sourceContext: VerifiedWorkContext): SheetMathReport {
  const analysis = calculateVerifiedSheet({ sourceContext });
  if (analysis.evaluatedCellCount < 2) {
    throw refuse(422, 'at least two authenticated cells required');
  }
  return analysis;
}

export async function executeVerifiedSheetAudit(order: PinnedOrder & SheetServices) {
  const { root, loadOrganization, organizationId, employeeId, graphTaskId, sourceContext } = order;
  const { sourceId, sourceSha256 } = sourceContext;
  if (!mayOrderPinned(order, 'sheet')) {
    throw refuse(403, 'current owner-authorized sheet audit required');
  }
  const grant = await requireGrants(order, employeeId, 'sheet.audit', 'ai.reason');
  const organization = await loadOrganization(organizationId);
  requirePinnedWork(organization, order, PINNED_SHEET);
  const analysis = analyseSheet(sourceContext);
  const audit = auditRecord(order, analysis);
  const auditSha256 = resultDigest(audit);
  const stored = taskFile(root, STORE, organization, graphTaskId);

  const signed = await withSkillJob(order, { grant, mode: 'sheet-audit' }, async (job) => {
    // Outside the `try`: an earlier audit of this step that makes this fail must stay.
    await stored.create(audit, { sourceSha256 });
    try {
      const { file } = await stored.read(READ_BACK);
      if (file.auditSha256 !== auditSha256) throw refuse(502, NOT_AS_WRITTEN);
      // No lock is held, so the sheet or the owner's approval may have changed during the write.
      requirePinnedWork(await loadOrganization(organizationId), order, PINNED_SHEET);
      if (await hasStopMarker(root)) throw refuse(409, 'OWNER_STOP: audit cannot be signed');
      return await job.sign(signedResult(file, analysis));
    } catch (error) {
      if (!job.isSigned()) await removeFile(stored.path).catch(() => undefined);
      throw error;
    }
  });

  return {
    ...skillResult(order, {
      employeeName: 'Data Analyst',
      response: auditText(analysis, auditSha256),
      model: 'source-bound-verified-sheet-audit-v1',
      source: sourceContext,
      nodeSignedReceipt: signed,
    }),
    verifiedSheetAuditReceipt: {
      schema: SHEET_AUDIT_EFFECT_SCHEMA,
      graphTaskId,
      sourceId,
      sourceSha256,
      auditSha256,
      evaluatedCellCount: analysis.evaluatedCellCount,
      formulaCount: analysis.formulaCount,
      issues: analysis.unsupportedOrInvalid.length,
      localEncryptedEffectExecuted: true,
      independentProfessionalQualification: false,
    },
  } as const;
}

/**
 * Proves a stored audit against its step's worklog. Completes with what may be shown of it, its
 * verified receipt, and the sheet's context while that is still the audited one.
 */
export async function proveSheetAudit(
  request: TaskRequest & Pick<SheetServices, 'root'>,
  organization: LoadedOrganization,
) {
  const { root, organizationId, graphTaskId } = request;
  const { file, record } = await taskFile(root, STORE, organization, graphTaskId).read(STORED);
  // Anything but what this module wrote fails the comparison with the signed result.
  const { employeeId, sourceId, sourceSha256, writerUserId, analysis } = record as SheetAuditRecord;
  const auditSha256 = String(file.auditSha256);

  const worklog = sole(
    worklogsOfStep(organization, graphTaskId).filter((each) => {
      const named = fieldsOf(each.verifiedSheetAuditReceipt);
      return (
        each.employeeId === employeeId &&
        named.auditSha256 === auditSha256 &&
        named.sourceSha256 === sourceSha256
      );
    }),
  );
  const { mode, localEffectsExecuted } = claimedReceipt(worklog);
  if (!worklog || mode !== 'sheet-audit' || localEffectsExecuted !== true) {
    throw refuse(422, 'matching signed real sheet worklog missing or altered');
  }
  const receipt = await proveWorklog(request, worklog, {
    result: {
      value: signedResult(file, analysis),
      differs: () =>
        refuse(422, 'encrypted sheet audit bytes disagree with signed specialist result'),
    },
    otherJob: () => refuse(422, 'persisted worklog signature does not verify'),
  });

  const source = { sourceType: 'sheet', sourceId, expectedWriterUserId: writerUserId };
  const context = currentSource(organization, source, sourceSha256);
  const audit = {
    schema: SHEET_AUDIT_EFFECT_SCHEMA,
    organizationId,
    graphTaskId,
    employeeId: receipt.employeeId,
    sourceId,
    sourceSha256,
    auditSha256,
    calculatedFormulas: analysis.calculatedFormulas,
    unsupportedOrInvalid: analysis.unsupportedOrInvalid,
    evaluatedCellCount: analysis.evaluatedCellCount,
    sourceStillCurrent: context !== null,
    sourceNeedsRevalidation: context === null,
    ownerApprovalRequired: true,
    professionalCompetenceCertified: false,
  } as const;
  return { audit, receipt, context };
}

export type ProvenAudit = Awaited<ReturnType<typeof proveSheetAudit>>;

export async function verifyStoredSheetAudit(
  request: TaskRequest & SheetServices,
): Promise<ProvenAudit['audit']> {
  if (!mayReview(request)) {
    throw refuse(403, 'authorized independent sheet audit access and signature verifier required');
  }
  const organization = await request.loadOrganization(request.organizationId);
  return (await proveSheetAudit(request, organization)).audit;
}
