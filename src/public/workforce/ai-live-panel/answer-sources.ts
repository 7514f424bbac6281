// What a reviewer is told of the lessons and the knowledge behind an answer.

import { textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import {
  citedBy,
  REVIEWED_EXPERIENCE,
  type Sources,
  sourcesOf,
} from '../workbench/cited-sources.js';
import { isInForce } from '../workbench/roster.js';
import type { Workbench } from '../workbench.js';

/** Whoever rejects a wrong quote would expect that the employee won't give it again. */
export function quotesRemain(panel: Workbench, { values }: MaterializedRecord): string | false {
  if (!textOf(values.citationStatus).startsWith('quoted_')) return false;
  const isTaught = sourcesOf(panel.roster(), values).some(isInForce);
  const isCorrection = citedBy(values.sourceHashes).some((name) =>
    textOf(name).startsWith(REVIEWED_EXPERIENCE),
  );
  const ways = [
    isTaught &&
      'reject its lesson under “Learning & review center” as well, or the approved receipt that it comes from',
    isCorrection && 'revoke it under “View or revoke reviewed learning”',
  ].filter(Boolean);
  return ways.length > 0 && `Rejected. If a quote is wrong or outdated, ${ways.join(', or ')}.`;
}

/**
 * Says what an answer rests on and has been taken back since; empty when nothing was. Approving the answer or
 * handing it on would bring that back.
 */
export function rejectedSources(roster: Sources, { values }: MaterializedRecord): string {
  const sources = sourcesOf(roster, values);
  // The same text may have been taught again, and then it counts.
  const inForce = new Set(sources.filter(isInForce).map((source) => source.values.sourceSha256));
  inForce.delete(undefined);
  const titles = sources
    .filter((source) => source.values.reviewState === 'rejected')
    .filter((source) => !inForce.has(source.values.sourceSha256))
    .map((source) => `“${textOf(source.values.title)}”`);
  return titles.length > 0
    ? `This answer rests on what has been rejected since: ${titles.join(', ')}.`
    : '';
}
