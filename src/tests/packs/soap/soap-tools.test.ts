// The soap tools together, behind the specialist tool router.

import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { createDecipheriv, randomUUID } from 'node:crypto';
import { copyFile, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ManagerPrincipal } from '../../../node-runtime/accounts/auth-service/principals.js';
import { sha256Hex } from '../../../node-runtime/common/digests.js';
import { createProductionEvidenceVerifier } from '../../../node-runtime/packs/soap/soap-production-evidence-verifier.js';
import { createSoapProductionReleaseController } from '../../../node-runtime/packs/soap/soap-production-release.js';
import { createProductionReleaseLedger } from '../../../node-runtime/packs/soap/soap-production-release-ledger.js';
import { createSoapResearchAction } from '../../../node-runtime/packs/soap/soap-research-action.js';
import type { CorraDocumentAction } from '../../../node-runtime/telk-specialist-tools/corra-document-action.js';
import {
  availableSpecialistTools,
  createSpecialistToolRouter,
} from '../../../node-runtime/telk-specialist-tools/specialist-tool-router.js';
import { fieldsOf, listOf } from '../../../public/common/fields.js';
import { SCENT_CONCEPT_TRIPLE } from '../../../public/packs/soap/scent-run.js';
import { calculateSoapFormula } from '../../../public/packs/soap/soap-formula.js';
import { folderWith } from '../../support/folders.js';
import { FORMULA, makeProduction, type Production } from '../../support/soap-production.js';

const KEY = Buffer.alloc(32, 7);

async function openTools(t: TestContext) {
  const production = makeProduction();
  const { organizationId, batchId } = production.ids;
  const storageRoot = await folderWith(t);
  const ledger = createProductionReleaseLedger({
    storageRoot,
    getTrustedJournalKey: async () => KEY,
  });
  /** Fields that replace those in the collaborators' answers. */
  const answers = { business: {}, grant: {}, approver: {} };
  const owner = { organizationId, userId: randomUUID(), organizationRole: 'owner' };
  const gate = {
    sourceRegister: production.sourceRegister,
    ...createProductionEvidenceVerifier(production.sources),
    authenticateHumanApprover: async (asked: { readonly requester: unknown }) => ({
      authorized: true,
      ...fieldsOf(asked.requester),
      ...answers.approver,
    }),
    persistProductionRelease: ledger.persistProductionRelease,
  };
  const providers = {
    corraDocumentAction: {
      draft: assert.fail,
      verifySource: assert.fail,
    } as unknown as CorraDocumentAction,
    soapProductionController: createSoapProductionReleaseController(gate),
    soapResearchAction: createSoapResearchAction({
      resolveVerifiedBusiness: async () => ({
        organizationId,
        companyPolicy: 'fernwick.soap-research.v1',
        verified: true,
        ...answers.business,
      }),
      authorizeCalculation: async (asked) => ({ authorized: true, ...asked, ...answers.grant }),
    }),
  };

  /** Uses a tool as an employee whose role includes it. */
  async function use(capability: string, fields: object, userId: string = owner.userId) {
    const templateId = availableSpecialistTools().find(
      (tool) => tool.capability === capability,
    )?.canonicalTemplate;
    const caller = {
      organizationId,
      employeeId: randomUUID(),
      requester: { ...owner, userId } as ManagerPrincipal,
    };
    const router = createSpecialistToolRouter({
      ...providers,
      resolveTrustedEmployee: () => ({ id: caller.employeeId, organizationId, templateId }),
    });
    return fieldsOf(
      (await router.execute({ ...caller, capability, payload: { ...caller, ...fields } }))
        .toolReceipt,
    );
  }

  const { batch } = production;
  return {
    ...production,
    answers,
    gate,
    ledger,
    storageRoot,
    fileOf: (id: string = batchId) =>
      join(storageRoot, 'telk-production-releases', organizationId, `${id}.sealed`),
    research: (capability: string, input: unknown, fields = {}) =>
      use(capability, { taskId: randomUUID(), sourceSha256: sha256Hex(''), input, ...fields }),
    assess: () => use('soap.production-assess', { batch }),
    release: (userId?: string) => use('soap.production-release', { batch }, userId),
  };
}

test('research answers with digests of input and result, and only under a fitting grant', async (t) => {
  const { research, answers } = await openTools(t);
  const { result, inputSha256, resultSha256 } = await research('soap.calculate', FORMULA);
  assert.deepEqual(result, calculateSoapFormula(FORMULA));
  assert.deepEqual(
    [inputSha256, resultSha256],
    [FORMULA, result].map((each) => sha256Hex(JSON.stringify(each))),
  );
  const plan = await research('soap.scent-plan', SCENT_CONCEPT_TRIPLE);
  assert.equal(fieldsOf(plan.result).fragranceTotalGrams, 75);

  for (const [input, fields, message] of [
    [FORMULA, { payload: {} }, /Invalid soap tool request/],
    [FORMULA, { taskId: 'x' }, /Invalid taskId/],
    [FORMULA, { sourceSha256: 'A'.repeat(64) }, /source digest required/],
    [[], {}, /documented ingredients/],
    [{ a: 'x'.repeat(19_993) }, {}, /Unbounded/],
    [{ a: 'x'.repeat(19_992) }, {}, /oil lines/],
  ] as const) {
    await assert.rejects(research('soap.calculate', input, fields), message);
  }
  const { scentBatches } = SCENT_CONCEPT_TRIPLE;
  await assert.rejects(research('soap.scent-plan', { scentBatches }), /not illustrative defaults/);
  for (const grant of [{ scope: 'soap.scent-plan' }, { sourceSha256: '' }, { authorized: 1 }]) {
    answers.grant = grant;
    await assert.rejects(research('soap.calculate', FORMULA), /grant denied/);
  }
  answers.business = { verified: 'true' };
  await assert.rejects(research('soap.calculate', FORMULA), /standard is not installed/);
});

test('research calculates the input for which the grant was given', async () => {
  const organizationId = randomUUID();
  const input = { ...FORMULA };
  const { execute } = createSoapResearchAction({
    resolveVerifiedBusiness: async () => ({
      organizationId,
      companyPolicy: 'fernwick.soap-research.v1',
      verified: true,
    }),
    async authorizeCalculation(asked) {
      input.superfatPercent = 8;
      return { authorized: true, ...asked };
    },
  });
  const { result, inputSha256 } = await execute({
    organizationId,
    employeeId: randomUUID(),
    taskId: randomUUID(),
    requester: { organizationId, userId: randomUUID(), organizationRole: 'owner' },
    sourceSha256: sha256Hex(''),
    capability: 'soap.calculate',
    input,
  });
  assert.deepEqual(result, calculateSoapFormula(FORMULA));
  assert.equal(inputSha256, sha256Hex(JSON.stringify(FORMULA)));
});

test('evidence counts only when it is bound, recent, signed by a trusted person and still on file', async () => {
  const now = Date.parse('2026-06-01T00:00:00Z');
  const at = (offset: number) => ({ issuedAt: new Date(now + offset).toISOString() });
  type Receipt = ReturnType<Production['attest']>;
  const cases: [
    fields: object,
    reason: RegExp | null,
    spoil?: (receipt: Receipt, production: Production) => unknown,
  ][] = [
    [at(300_000), null],
    [at(-365 * 86_400_000), null],
    [{ inventoryId: '' }, null],
    [at(300_001), /approved period/],
    [at(-365 * 86_400_000 - 1), /approved period/],
    [{ issuedAt: 'soon' }, /approved period/],
    [{ batchId: randomUUID() }, /not bound/],
    [{ inventoryId: 'FW-0001' }, /not bound/],
    [{ signerRole: 'manufacturer' }, /revoked, unknown/],
    [{}, /revoked, unknown/, (_, { checker }) => Object.assign(checker, { active: false })],
    [{}, /revoked, unknown/, (_, { checker }) => checker.permissions.shift()],
    [{}, /malformed signing/, (receipt) => Object.assign(receipt, { signatureAlgorithm: 'none' })],
    [
      {},
      /cryptographically/,
      (receipt) => Object.assign(receipt, { record: { nonce: '', ...(receipt.record as object) } }),
    ],
    [{}, /not available/, (_, { papers }) => papers.clear()],
    [
      {},
      /size limit/,
      ({ record }, { papers }) => papers.set(record.documentSha256, Buffer.alloc(19)),
    ],
    [{}, /SHA-256 changed/, ({ record }, { papers }) => papers.get(record.documentSha256)?.fill(0)],
  ];
  for (const [fields, reason, spoil] of cases) {
    const production = makeProduction();
    const receipt = production.attest('stock-lot', { ...at(0), ...fields });
    spoil?.(receipt, production);
    const verifier = createProductionEvidenceVerifier({ ...production.sources, now: () => now });
    const verdict = await verifier.verifyQualifiedEvidence({
      ...production.ids,
      expectedKind: 'stock-lot',
      receipt,
    });
    assert.match(verdict.valid ? 'valid' : verdict.reason, reason ?? /^valid$/);
  }
});

test('one altered signature, mass, limit or flag holds the batch', async (t) => {
  const set = Object.assign;
  const cases: [alter: (production: Production) => unknown, ...codes: string[]][] = [
    [({ oil }) => set(oil, { grams: 1000.002 })],
    [({ fragrance }) => set(fragrance, { ifraCategory9LimitPercent: 2 })],
    [({ oil }) => set(oil, { grams: 1000.0021 }), 'OILS_BOM_MASS_MISMATCH'],
    [({ alkali }) => set(alkali, { grams: String(alkali.grams) }), 'INVALID_ACTUAL_WEIGHED_MASS'],
    [
      ({ fragrance }) => set(fragrance, { ifraCategory9LimitPercent: '1' }),
      'IFRA_FINISHED_CONCENTRATION_EXCEEDED',
    ],
    [
      ({ fragrance }) => set(fragrance, { ifraCategory9LimitPercent: '' }),
      'IFRA_CATEGORY_9_LIMIT_MISSING',
    ],
    [
      ({ sourceRegister }) =>
        set(sourceRegister.vendorDocuments[1] ?? {}, { parseOnlyIFRACategory9MaxPercent: 4 }),
      'IFRA_LIMIT_CONFLICTS_WITH_SOURCE_PDF',
    ],
    [({ fragrance }) => fragrance.documentEvidence.pop(), 'FRAGRANCE_ALLERGEN_SOURCE_MISSING'],
    [
      ({ oil, fragrance }) => oil.documentEvidence.push(...fragrance.documentEvidence),
      'SUPPLIER_FILE_HASH_UNMATCHED',
    ],
    [({ oil }) => set(oil, { ownedLotId: 'UNVERIFIED' }), 'OWNED_STOCK_LOT_MISSING'],
    [
      ({ oil, alkali }) =>
        set(oil.evidence.stockLot, { signature: alkali.evidence.stockLot.signature }),
      'UNVERIFIED_PRODUCTION_EVIDENCE',
    ],
    [({ batch }) => batch.materials.push(null), 'UNKNOWN_STOCK_ITEM'],
    [
      ({ batch, oil }) => batch.materials.push(oil),
      'DUPLICATE_STOCK_LOT_BOM',
      'OILS_BOM_MASS_MISMATCH',
    ],
    [({ batch }) => set(batch.formula, { oils: [] }), 'FORMULA_INVALID', 'FORMULA_NOT_VALIDATED'],
    [
      ({ batch }) => set(batch.physicalBatch, { curedMassGrams: 0 }),
      'MEASURED_CURED_PRODUCT_MASS_MISSING',
    ],
    [({ batch }) => set(batch.quality, { cureVerified: 'true' }), 'CURE_RELEASE_PROOF_MISSING'],
    [
      ({ batch }) => set(batch.labels, { signedReview: null }),
      'SIGNED_HUMAN_EVIDENCE_INCOMPLETE',
      'PRODUCTION_EVIDENCE_TYPES_INCOMPLETE',
    ],
    [
      ({ batch: { approvals } }) => set(approvals, { manufacturer: approvals.qualityManager }),
      'UNVERIFIED_PRODUCTION_EVIDENCE',
      'DUAL_INDEPENDENT_HUMAN_SIGNOFF_NOT_VERIFIED',
    ],
  ];
  for (const [alter, ...codes] of cases) {
    const tools = await openTools(t);
    alter(tools);
    assert.deepEqual(
      listOf((await tools.assess()).blockers).map((each) => fieldsOf(each).code),
      codes,
    );
    if (codes.length === 0) continue;
    await assert.rejects(tools.release(), {
      status: 409,
      message: `Manufacturing release refused: ${codes.join(', ')}`,
    });
    await assert.rejects(readFile(tools.fileOf()), { code: 'ENOENT' });
  }
});

test('the gate needs a whole register, its own organization, two signers and an administrator', async (t) => {
  const { gate, batch, sourceRegister, answers, release, maker } = await openTools(t);
  const controller = (changed: object) =>
    createSoapProductionReleaseController({ ...gate, ...changed });
  assert.throws(
    () => controller({ sourceRegister: { ...sourceRegister, sourceHashes: undefined } }),
    /True source register/,
  );
  await assert.rejects(
    controller({}).assess({ ...batch, organizationId: randomUUID() }),
    /Foreign/,
  );
  await assert.rejects(
    controller({}).assess({ ...batch, batchId: '../batch' }),
    /Invalid production batchId/,
  );

  const verifyQualifiedEvidence: typeof gate.verifyQualifiedEvidence = async (asked) => ({
    ...(await gate.verifyQualifiedEvidence(asked)),
    signerId: maker.userId,
  });
  await assert.rejects(
    controller({ verifyQualifiedEvidence }).release(batch, {}),
    /refused: DUAL_INDEPENDENT/,
  );
  answers.approver = { organizationRole: 'editor' };
  await assert.rejects(release(), { status: 403, message: /approver required/ });
});

test('of racing releases one stands for good, sealed for its batch alone', async (t) => {
  const { release, ledger, ids, fileOf, oil } = await openTools(t);
  const outcomes = await Promise.allSettled(Array.from({ length: 6 }, () => release(randomUUID())));
  const released = outcomes.flatMap((each) => (each.status === 'fulfilled' ? [each.value] : []));
  assert.equal(released.length, 1);
  for (const outcome of outcomes) {
    if (outcome.status === 'rejected') assert.match(String(outcome.reason), /Attempted overwrite/);
  }
  const { record, receiptId } = await ledger.read(ids.organizationId, ids.batchId);
  assert.equal(released[0]?.receiptId, receiptId);

  const file = await readFile(fileOf());
  const decipher = createDecipheriv('aes-256-gcm', KEY, file.subarray(20, 32))
    .setAAD(Buffer.from(`${ids.organizationId}:${ids.batchId}`))
    .setAuthTag(file.subarray(32, 48));
  assert.equal(file.toString('ascii', 0, 20), 'WVN-PROD-RELEASE-V1\n');
  assert.equal(
    sha256Hex(Buffer.concat([decipher.update(file.subarray(48)), decipher.final()])),
    receiptId,
  );

  assert.equal((await release(record.approvedBy)).receiptId, receiptId);
  oil.supplierSku = 'SKU-2';
  await assert.rejects(release(record.approvedBy), /Attempted overwrite/);
  const respelled = { ...record, batchId: ids.batchId.toUpperCase(), approvedBy: randomUUID() };
  await assert.rejects(ledger.persistProductionRelease(respelled), /Attempted overwrite/);
  assert.equal((await ledger.read(ids.organizationId, respelled.batchId)).receiptId, receiptId);
  assert.deepEqual(await readFile(fileOf()), file);
  await assert.rejects(
    ledger.persistProductionRelease({ ...record, productSafetyEvidenceValidated: false }),
    { status: 400 },
  );
  const otherBatch = randomUUID();
  await copyFile(fileOf(), fileOf(otherBatch));
  await assert.rejects(ledger.read(ids.organizationId, otherBatch), /authentication failed/);
});

test('a kill at any step of the first write leaves the release whole or absent', async (t) => {
  const { release, ledger, ids, storageRoot } = await openTools(t);
  await release();
  const { record: template } = await ledger.read(ids.organizationId, ids.batchId);
  const address = (path: string) => JSON.stringify(new URL(path, import.meta.url).href);
  const replays = new Set<boolean>();
  for (let steps = 0, isDone = false; !isDone; steps += 1) {
    const record = { ...template, batchId: randomUUID() };
    const script = `
      const { watchDisk } = await import(${address('../../support/disk-calls.js')});
      const ledger = await import(${address('../../../node-runtime/packs/soap/soap-production-release-ledger.js')});
      let left = ${steps};
      watchDisk(() => left-- === 0 && process.kill(process.pid, 'SIGKILL'));
      await ledger.createProductionReleaseLedger({
        storageRoot: ${JSON.stringify(storageRoot)},
        getTrustedJournalKey: async () => Buffer.from('${KEY.toString('hex')}', 'hex'),
      }).persistProductionRelease(${JSON.stringify(record)});`;
    const { status, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', script]);
    assert.doesNotMatch(String(stderr), /Error/);
    isDone = status === 0;
    replays.add((await ledger.persistProductionRelease(record)).replayed);
  }
  assert.deepEqual([...replays], [false, true]);
});
