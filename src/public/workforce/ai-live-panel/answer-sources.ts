// What a reviewer is told of the lessons and the knowledge behind an answer.

import { beforeStop, cutText, textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import { html, type Markup } from '../../ui/markup.js';
import { sourcesOf } from '../workbench/cited-sources.js';
import { warning } from '../workbench/markup.js';
import { isInForce, withId } from '../workbench/roster.js';
import type { Workbench } from '../workbench.js';

const LONGEST_NAME = 90;

/** Whoever rejects a wrong quote would expect that the employee won't give it again. */
export function quotesRemain(panel: Workbench, log: MaterializedRecord): Markup | false {
  if (!textOf(log.values.citationStatus).startsWith('quoted_')) return false;
  const places = sourcesOf(panel.roster(), log.values)
    .filter(isInForce)
    .map(({ type, values }) => {
      if (type === 'ai-training') return 'its lesson under “Learning & review center”';
      const log = withId(panel.roster().logs, values.sourceWorklogId);
      const question = beforeStop(textOf(log?.values.question));
      const named = cutText(question, LONGEST_NAME);
      return named && `the approved receipt “${named}${named.length < question.length ? '…' : ''}”`;
    });
  const wrong = [...new Set(places)].filter(Boolean);
  return (
    wrong.length > 0 &&
    html`<p class="muted">If a quote is wrong or outdated, reject ${wrong.join(' or ')} as well.</p>`
  );
}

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
