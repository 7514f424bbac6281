// The node runs this module too.

// How a report is stored. Page and node derive the same id for a member's scheduled report of one day
// and mode, so it is one record whichever of them writes it, or both.

import { sha256Bytes, toHex } from '../common/sha256.js';
import type { OrganizationReport } from './reporting-engine.js';

/** @param madeAt tells on-demand reports apart; a scheduled one has none */
export async function reportId(
  organizationId: string,
  userId: string,
  day: string,
  mode: string,
  madeAt?: number,
): Promise<string> {
  const parts = [organizationId, userId, day, mode, ...(madeAt === undefined ? [] : [madeAt])];
  const bytes = (await sha256Bytes(parts.join('|'))).slice(0, 16);
  bytes[6] = ((bytes[6] ?? 0) & 0x0f) | 0x50;
  bytes[8] = ((bytes[8] ?? 0) & 0x3f) | 0x80;
  return toHex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

/** The values of an `ai-report` record. */
export const reportValues = (report: OrganizationReport, scheduled: boolean) => ({
  ...report,
  scheduled,
  sourceCount: report.sourceIds.length,
});
