import { randomUUID } from 'node:crypto';
import { sha256Hex } from '../../../node-runtime/common/digests.js';
import {
  type SourceType,
  VESK_WORK_CONTEXT_SCHEMA,
  type VerifiedWorkContext,
} from '../../../node-runtime/telk-runtime/work-basis/organization-work-context.js';

/** The work context of a record with these fields, without a workspace. */
export function contextOf(sourceType: SourceType, fields: object): VerifiedWorkContext {
  const identity = {
    schema: VESK_WORK_CONTEXT_SCHEMA,
    organizationId: randomUUID(),
    sourceType,
    sourceId: randomUUID(),
    writerUserId: randomUUID(),
  } as const;
  const excerpt = JSON.stringify({ ...identity, fields });
  return {
    ...identity,
    sourceSha256: sha256Hex(excerpt),
    receivedAt: new Date().toISOString(),
    excerpt,
    privateSourceSent: false,
    employeeProfessionalCompetenceCertified: false,
  };
}
