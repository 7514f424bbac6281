// A lesson reaches one employee only. When an answer found nothing, or only something near, a colleague may
// have been taught about it, and whoever may read the lessons is told whom to ask.

import { textOf } from '../common/text.js';
import { isActive } from './named-employees.js';
import { NEAREST, NOTHING_MATCHES } from './work-text.js';
import { isInForce, nameOf, type Roster, withId } from './workbench/roster.js';

/** Words of a question that say nothing about its matter. */
const ASKING = new Set(
  `a about after all an and any are as at be before by can could did do does for from had has have how
  if in is it its many may me much must my need no not of often on one or our please shall should so some
  than that the their them then there these they this to us was we were what when where which who whom
  whose why will with would you your`.split(/\s+/),
);
/**
 * The part of a question's words that a colleague's lesson has to have: more than what was found near it.
 */
const LEAST_SHARES = [
  { answer: NOTHING_MATCHES, share: 0.6 },
  { answer: NEAREST, share: 1 },
] as const;
const MOST_NAMES = 3;

const words = new Intl.Segmenter('en', { granularity: 'word' });

/** The words of a text without their English endings, so that "rinsed" finds "rinse". */
function stemsOf(text: string): Set<string> {
  const stems = new Set<string>();
  for (const { segment, isWordLike } of words.segment(text.toLowerCase())) {
    if (!isWordLike || ASKING.has(segment)) continue;
    const stem = segment.replace(/(?:ing|ed|es|s|e)$/, '');
    stems.add(stem.length >= 3 ? stem : segment);
  }
  return stems;
}

/**
 * The names of the colleagues whose lessons have the words of a question that this employee could not
 * answer; none for an answer that found something.
 */
export function taughtColleagues(
  { employees, training }: Pick<Roster, 'employees' | 'training'>,
  work: { readonly employeeId?: unknown; readonly question?: unknown; readonly response?: unknown },
): readonly string[] {
  const response = textOf(work.response);
  const least = LEAST_SHARES.find(({ answer }) => response.includes(answer));
  if (!least) return [];
  const asked = [...stemsOf(textOf(work.question))];
  if (asked.length === 0) return [];
  const taught = new Set<unknown>();
  for (const lesson of training) {
    const { employeeId, title, content } = lesson.values;
    if (employeeId === work.employeeId || taught.has(employeeId) || !isInForce(lesson)) continue;
    const known = stemsOf(`${textOf(title)}\n${textOf(content)}`);
    const found = asked.filter((stem) => known.has(stem)).length;
    if (found / asked.length >= least.share) taught.add(employeeId);
  }
  return [...taught]
    .map((id) => withId(employees, id))
    .filter((employee) => employee !== undefined && isActive(employee))
    .map(nameOf)
    .slice(0, MOST_NAMES);
}

/** The same as a sentence; empty when there is nobody. */
export function colleagueLine(...asked: Parameters<typeof taughtColleagues>): string {
  const names = taughtColleagues(...asked);
  if (names.length === 0) return '';
  const list = new Intl.ListFormat('en', { type: 'disjunction' }).format(names);
  const verb = names.length === 1 ? 'was' : 'were';
  return `Ask ${list}, who ${verb} taught about this.`;
}
