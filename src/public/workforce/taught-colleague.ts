// A lesson reaches one employee only. Where a colleague was taught what fits a question better than all that
// its answer rests on, whoever may read the lessons is told so.

import { compareTexts, textOf } from '../common/text.js';
import type { MaterializedRecord } from '../log/core.js';
import { isActive } from './named-employees.js';
import { stemsOf } from './same-matter.js';
import { lessonsBehind } from './workbench/cited-sources.js';
import { isInForce, nameOf, type Roster, withId } from './workbench/roster.js';

/** The part of a question's words that a lesson on it has. */
const LEAST_SHARE = 0.6;

/** Names the colleague's lesson; empty when there is none. */
export function colleagueLine(
  roster: Pick<Roster, 'employees' | 'training' | 'knowledge'>,
  work: {
    readonly employeeId?: unknown;
    readonly question?: unknown;
    readonly sourceHashes?: unknown;
  },
): string {
  const asked = [...stemsOf(textOf(work.question))];
  // Splitting every lesson into its words would take a second in a large organization.
  function shareIn({ values }: MaterializedRecord): number {
    const text = `${textOf(values.title)}\n${textOf(values.content)}`.toLowerCase();
    return asked.filter((stem) => text.includes(stem)).length / Math.max(1, asked.length);
  }
  const known = lessonsBehind(roster, work);
  const colleagues = roster.employees.filter(
    (employee) => employee.id !== work.employeeId && isActive(employee),
  );
  const others = roster.training.filter(
    (lesson) =>
      !known.includes(lesson) &&
      isInForce(lesson) &&
      withId(colleagues, lesson.values.employeeId) !== undefined,
  );
  // Most people teach a changed price as one more lesson, so of two that fit as well the newer one counts.
  const [best] = [...known, ...others]
    .map((lesson) => ({ lesson, share: shareIn(lesson) }))
    .sort(
      (a, b) =>
        b.share - a.share ||
        compareTexts(textOf(b.lesson.values.submittedAt), textOf(a.lesson.values.submittedAt)),
    );
  if (!best || best.share < LEAST_SHARE || known.includes(best.lesson)) return '';
  const { employeeId, title } = best.lesson.values;
  return `${nameOf(withId(colleagues, employeeId))} was taught about this: “${textOf(title)}”.`;
}
