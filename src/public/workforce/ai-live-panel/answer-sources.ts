// What a reviewer is told of the lessons and the knowledge behind an answer.

import { textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import type { Markup } from '../../ui/markup.js';
import { sourcesOf } from '../workbench/cited-sources.js';
import { warning } from '../workbench/markup.js';
import { isInForce } from '../workbench/roster.js';
import type { Workbench } from '../workbench.js';

/** Whoever rejects a wrong quote would expect that the employee won't give it again. */
export const quotesRemain = (panel: Workbench, log: MaterializedRecord): string | false =>
  textOf(log.values.citationStatus).startsWith('quoted_') &&
  sourcesOf(panel.roster(), log.values).some(isInForce) &&
  'Rejected. If a quote is wrong or outdated, reject its lesson under “Learning & review center” as well, or the approved receipt that it comes from.';

/** What an answer rests on and has been taken back since. Approving it would bring that back. */
export function rejectedSources(panel: Workbench, log: MaterializedRecord): Markup | false {
  const titles = sourcesOf(panel.roster(), log.values)
    .filter((source) => source.values.reviewState === 'rejected')
    .map((source) => `“${textOf(source.values.title)}”`);
  return (
    titles.length > 0 &&
    warning(`This answer rests on what has been rejected since: ${titles.join(', ')}.`)
  );
}
