// A soap batch that may be released, with made-up signers, papers and stock register.

import { generateKeyPairSync, randomUUID, sign } from 'node:crypto';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import {
  EVIDENCE_KINDS,
  type EvidenceKind,
  PRODUCTION_EVIDENCE_SCHEMA,
} from '../../node-runtime/packs/soap/production-records.js';
import type { EvidenceSources } from '../../node-runtime/packs/soap/soap-production-evidence-verifier.js';
import { calculateSoapFormula } from '../../public/packs/soap/soap-formula.js';

export const FORMULA = {
  oils: [{ name: 'Olive oil', grams: 1000, sapGramsPerGram: 0.135, sapSource: 'Made-up sheet' }],
  superfatPercent: 5,
  lyePurityPercent: 97,
  lyeConcentrationPercent: 33,
  fragrancePercent: 2.5,
};

export function makeProduction() {
  const ids = { organizationId: randomUUID(), productId: randomUUID(), batchId: randomUUID() };
  const { organizationId } = ids;
  const papers = new Map<string, Buffer>();

  function signerAs(signerRole: string) {
    const { publicKey, privateKey } = generateKeyPairSync('ed25519');
    return {
      organizationId,
      userId: randomUUID(),
      active: true,
      signerRole,
      permissions: EVIDENCE_KINDS.map((kind) => `production.evidence.${kind}`),
      ed25519PublicKeyPem: String(publicKey.export({ type: 'spki', format: 'pem' })),
      privateKey,
    };
  }
  const [maker, checker] = [signerAs('manufacturer'), signerAs('quality-manager')];

  function attest(kind: EvidenceKind, fields = {}, signer = checker) {
    const paper = Buffer.from(`Made-up paper ${randomUUID()}`);
    papers.set(sha256Hex(paper), paper);
    const record = {
      schema: PRODUCTION_EVIDENCE_SCHEMA,
      ...ids,
      kind,
      signerId: signer.userId,
      signerRole: signer.signerRole,
      documentSha256: sha256Hex(paper),
      nonce: randomUUID(),
      issuedAt: new Date().toISOString(),
      ...fields,
    };
    const signed = sign(null, Buffer.from(JSON.stringify(record)), signer.privateKey);
    return { record, signature: signed.toString('base64url'), signatureAlgorithm: 'Ed25519' };
  }

  const vendorDocuments: Record<string, unknown>[] = [];
  const line = (inventoryId: string, role: string, grams: number, ...docTypes: string[]) => ({
    inventoryId,
    role,
    grams,
    ownedLotId: 'LOT-1',
    supplierSku: 'SKU-1',
    ifraCategory9LimitPercent: 5 as unknown,
    documentEvidence: docTypes.map((docType) => {
      const sha256 = sha256Hex(inventoryId + docType);
      vendorDocuments.push({ ownerInventoryId: inventoryId, actualFileSha256: sha256, docType });
      return { sha256 };
    }),
    evidence: {
      stockLot: attest('stock-lot', { inventoryId }),
      sourceIdentity: attest('source-identity', { inventoryId }),
      supplierCompliance: attest('supplier-compliance', { inventoryId }),
    },
  });
  const oil = line('FW-0001', 'oil', 1000, 'COA');
  const fragrance = line('FW-0002', 'fragrance', 25, 'IFRA', 'ALLERGEN');
  const alkali = line('FW-0003', 'alkali', calculateSoapFormula(FORMULA).alkaliToWeighGrams, 'COA');

  const batch = {
    ...ids,
    formula: { ...FORMULA },
    materials: [oil, fragrance, alkali] as unknown[],
    physicalBatch: {
      performed: true,
      curedMassGrams: 1250,
      signedProductionRecord: attest('batch-execution'),
    },
    quality: {
      passedLabTests: true,
      lotTraceability: true,
      cureVerified: true,
      signedBatchRecord: attest('finished-weight'),
      signedTestReport: attest('quality-control'),
    },
    labels: {
      inciReviewed: true,
      fragranceAllergensReviewed: true,
      canadianLabelRequirementsReviewed: true,
      signedReview: attest('label-regulatory'),
    },
    compliance: {
      canadianHotlistReviewed: true,
      cumulativeIFRAReviewed: true,
      cnfAccountableOwnerAssigned: true,
      signedReview: attest('supplier-compliance'),
      signedNotificationPlan: attest('sales-notification-plan'),
    },
    approvals: {
      manufacturer: attest('quality-control', {}, maker),
      qualityManager: attest('quality-control'),
    },
  };
  const sourceRegister = {
    schema: 'wovent.telk.fernwick-real-production-source-register.v1',
    organizationId,
    ownerInventory: [oil, fragrance, alkali].map(({ inventoryId }) => ({ inventoryId })),
    vendorDocuments,
    sourceHashes: { inventory: sha256Hex('inventory') },
  };
  const sources: EvidenceSources = {
    resolveTrustedSigner: async ({ userId }) =>
      [maker, checker].find((each) => each.userId === userId),
    readControlledDocument: async ({ documentSha256 }) => papers.get(documentSha256),
  };
  return {
    ids,
    batch,
    oil,
    fragrance,
    alkali,
    sourceRegister,
    sources,
    papers,
    maker,
    checker,
    attest,
  };
}

export type Production = ReturnType<typeof makeProduction>;
