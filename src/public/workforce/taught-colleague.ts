// A lesson reaches one employee only. When an answer found nothing, only something near, or what has changed
// since, a colleague may have been taught about it. Whoever may read the lessons is told so.

import { textOf } from '../common/text.js';
import { isActive } from './named-employees.js';
import { byLikeness, SAME_MATTER } from './same-matter.js';
import { NEAREST, NOTHING_FOUND_TEXTS } from './work-text.js';
import { lessonsBehind } from './workbench/cited-sources.js';
import {
  employeeOf,
  isInForce,
  nameOf,
  type Records,
  type Roster,
  withId,
} from './workbench/roster.js';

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
  ...NOTHING_FOUND_TEXTS.map((answer) => ({ answer, share: 0.6 })),
  { answer: NEAREST, share: 1 },
];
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

type Lesson = Records[number];

const textOfLesson = ({ values }: Lesson): string =>
  `${textOf(values.title)}\n${textOf(values.content)}`;

/**
 * The names of the colleagues whose lessons have the words of a question that this employee could not
 * answer; none for an answer that found something.
 */
function taughtColleagues(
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
    const { employeeId } = lesson.values;
    if (employeeId === work.employeeId || taught.has(employeeId) || !isInForce(lesson)) continue;
    const known = stemsOf(textOfLesson(lesson));
    const found = asked.filter((stem) => known.has(stem)).length;
    if (found / asked.length >= least.share) taught.add(employeeId);
  }
  return [...taught]
    .map((id) => withId(employees, id))
    .filter((employee) => employee !== undefined && isActive(employee))
    .map(nameOf)
    .slice(0, MOST_NAMES);
}

const taughtAt = ({ values }: Lesson): number => Date.parse(textOf(values.submittedAt));

/**
 * The newest lessons on the matter of those that an answer rests on, if it doesn't rest on them too. Most
 * people teach a new price as one more lesson, and whoever wasn't taught it goes on naming the old one.
 */
function newerLessons(
  roster: Pick<Roster, 'training' | 'knowledge'>,
  work: { readonly question?: unknown; readonly sourceHashes?: unknown },
): Records {
  const known = lessonsBehind(roster, work);
  const others = roster.training.filter((each) => isInForce(each) && !known.includes(each));
  const asked = stemsOf(textOf(work.question));
  const newest = known.flatMap((older) => {
    const matter = [...stemsOf(textOfLesson(older))].filter((stem) => asked.has(stem));
    // Approved answers that VESK was taught can rest on several lessons, of which the question is about one.
    if (matter.length === 0) return [];
    const title = [...stemsOf(textOf(older.values.title))];
    const subject = title.filter((stem) => asked.has(stem));
    // A newer lesson on the Pilates course says nothing to whoever asks for the yoga course. This also leaves
    // few lessons to compare, which takes long.
    function isOnIt(lesson: Lesson): boolean {
      const text = textOfLesson(lesson).toLowerCase();
      const has = (stem: string): boolean => text.includes(stem);
      if (subject.length > 0) return subject.every(has);
      // "House rules" may say what the bread costs, and "Prices" says it in one word more or less.
      return matter.every(has) || title.some(has);
    }
    const newer = others.filter((each) => taughtAt(each) > taughtAt(older) && isOnIt(each));
    return byLikeness(older, newer)
      .filter(({ share }) => share >= SAME_MATTER)
      .map(({ source }) => source)
      .sort((a, b) => taughtAt(b) - taughtAt(a))
      .slice(0, 1);
  });
  return [...new Set(newest)];
}

/** What colleagues were taught about the question of a piece of work; empty when there is nobody. */
export function colleagueLine(
  roster: Pick<Roster, 'employees' | 'training' | 'knowledge'>,
  work: Parameters<typeof taughtColleagues>[1] & Parameters<typeof newerLessons>[1],
): string {
  const newer = newerLessons(roster, work).map(
    (lesson) =>
      `${employeeOf(lesson, roster.employees)} has a newer lesson on this: “${textOf(lesson.values.title)}”.`,
  );
  const names = taughtColleagues(roster, work);
  const list = new Intl.ListFormat('en', { type: 'disjunction' }).format(names);
  const verb = names.length === 1 ? 'was' : 'were';
  const asks = names.length > 0 ? [`Ask ${list}, who ${verb} taught about this.`] : [];
  return [...newer, ...asks].join(' ');
}
