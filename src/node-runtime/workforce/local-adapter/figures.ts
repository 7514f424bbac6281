// Whether a number in an answer is the one that was asked for. A lesson with a price list has many, and
// a small model takes any of them: the cat's price for the dog's.

import { CLAUSE, SENTENCE } from './clauses.js';
import { digitsOf, numbersOf, withPlainNumbers } from './numbers.js';
import { type Source, subjectOf } from './sources.js';
import { askedTerms, isAmong, PLAIN_WORDS, stemsOf } from './terms.js';

type Stems = ReadonlySet<string>;

/** A number of a source, with the words that say what it is the number of. */
interface Figure {
  readonly source: Source;
  readonly number: string;
  readonly kind: 'money' | 'telephone' | 'other';
  /** The words of the question that its own clause has. */
  readonly askedInClause: readonly string[];
  /** What it is the number of: the words before it, if they say that, or else those behind it. */
  readonly subject: readonly string[];
  /**
   * Also those of the title, and of what stands before the first number of the sentence and of the
   * whole text: "Spaying a dog costs $290 up to 10 kg, and $340 above that."
   */
  readonly askedAround: readonly string[];
}

const MONEY = /[$€£¥￥฿]|円|元|บาท|\b(?:dollars?|euros?|CAD|USD|EUR)\b/i;

const TELEPHONE = /\b(?:call|dial|phone|telephone|hotline|emergency number)\b/i;

const kindOf = (text: string): Figure['kind'] => {
  if (MONEY.test(text)) return 'money';
  return TELEPHONE.test(text) ? 'telephone' : 'other';
};

/** "The membership is $45" says what it costs, without the word. */
export const namesPrice = (text: string): boolean => MONEY.test(text) && /\p{Nd}/u.test(text);

const meaningOf = (text: string): string[] =>
  [...askedTerms(text).keys()].filter((stem) => !/^\d/.test(stem) && !PLAIN_WORDS.has(stem));

/** "A rabbit", or "a male dog". In "does a lesson end", the second word is a verb. */
const THING =
  /(\b(?:do|does|did|can|may|must|will|is|has) )?\ban? ([\p{L}\p{M}]+)(?:[ -]([\p{L}\p{M}]+))?/giu;

const thingsOf = (question: string): string[] =>
  Array.from(question.matchAll(THING), ([, verb, first = '', second = '']) =>
    meaningOf(verb ? first : `${first} ${second}`),
  ).flat();

/**
 * What a question asks about and no source names. An answer may say the same in other words, "a male
 * cat" for "a tomcat", or speak of something else.
 */
export function unnamedThings(question: string, sources: readonly Source[]): string[] {
  const known = stemsOf(
    sources.map((source) => `${subjectOf(source)}\n${source.content}`).join('\n'),
  );
  const asked = askedTerms(question);
  return thingsOf(question)
    .filter((stem) => !isAmong(stem, known))
    .map((stem) => asked.get(stem) ?? stem);
}

const PERIOD =
  /\b(?:an?|per|each|every) (?:hour|day|week|month|year)\b|\b(?:hour|dai|week|month|year)ly\b|\bannual\b/gi;

/** "$65 a month or $650 a year": what is otherwise a plain word tells the two apart. */
const periodsOf = (question: string): string[] => [
  ...stemsOf((question.match(PERIOD) ?? []).join(' ')),
];

function figuresOf(source: Source, askedIn: (stems: Stems) => readonly string[]): Figure[] {
  const title = stemsOf(subjectOf(source));
  const figures: Figure[] = [];
  let opening: string | null = null;
  let before = '';
  const untilNumber = (text: string): string => text.replace(/\d.*$/su, '');
  for (const sentence of withPlainNumbers(source.content).split(SENTENCE)) {
    const lead = untilNumber(sentence);
    let clause = '';
    for (const part of sentence.split(CLAUSE)) {
      clause += ` ${part}`;
      const numbers = digitsOf(part);
      if (numbers.length === 0) continue;
      opening ??= `${before} ${lead}`;
      const kind = kindOf(part);
      const own = stemsOf(clause);
      const askedInClause = askedIn(own);
      const askedAround = askedIn(new Set([...own, ...title, ...stemsOf(`${opening} ${lead}`)]));
      const [start = '', ...rest] = clause.split(/\d+/);
      const subject =
        [start, rest.join(' '), subjectOf(source)]
          .map(meaningOf)
          .find((stems) => stems.length > 0) ?? [];
      for (const number of numbers) {
        figures.push({ source, number, kind, askedInClause, subject, askedAround });
      }
      clause = '';
    }
    before += ` ${sentence}`;
  }
  return figures;
}

const isMore = (more: readonly string[], less: readonly string[]): boolean =>
  more.length > less.length && less.every((stem) => more.includes(stem));

/**
 * Finds out whether each number that a statement adds to the question is, in this source, the number of
 * what was asked about.
 */
export function figureCheck(
  statement: string,
  question: string,
  sources: readonly Source[],
): (source: Source) => boolean {
  const given = new Set(numbersOf(question));
  const stated = numbersOf(statement);
  const added = stated.filter((number) => !given.has(number));
  if (added.length === 0) return () => true;
  const asked = meaningOf(question);
  const things = thingsOf(question);
  const said = stemsOf(statement);
  const questioned = stemsOf(question);
  const told = [...asked, ...periodsOf(question)];
  const askedIn = (stems: Stems): string[] => told.filter((stem) => isAmong(stem, stems));
  const figures = sources.flatMap((source) => figuresOf(source, askedIn));

  /**
   * "Neutering a rabbit costs $130" puts another word in the place of the source's "cat", and "A night in
   * the hospital costs $85" in the place of its "night surcharge".
   */
  function isReplaced({ source, subject, kind, askedInClause }: Figure): boolean {
    const title = stemsOf(subjectOf(source));
    const known = stemsOf(`${subjectOf(source)}\n${source.content}`);
    const hasOwnSubject = subject.some((stem) => said.has(stem) && !questioned.has(stem));
    const unknown = asked
      .filter((stem) => !hasOwnSubject || isAmong(stem, said))
      .filter((stem) => !isAmong(stem, known));
    const isElsewhere = (stem: string): boolean =>
      isAmong(stem, said) && !askedInClause.includes(stem) && !isAmong(stem, title);
    return (
      unknown.some((stem) => things.includes(stem)) ||
      ((unknown.length > 0 || (kind === 'money' && asked.some(isElsewhere))) &&
        subject.some((stem) => !isAmong(stem, said) && !isAmong(stem, questioned)))
    );
  }

  /** Another number stands with more of what was asked about. */
  function isOutdone(figure: Figure): boolean {
    const isForeign = figure.subject.some((stem) => !isAmong(stem, questioned));
    return figures.some((other) => {
      if (other.kind !== figure.kind || stated.includes(other.number)) return false;
      return (
        isMore(other.askedAround, figure.askedAround) ||
        (isForeign &&
          other.source === figure.source &&
          other.askedAround.length === figure.askedAround.length &&
          isMore(other.askedInClause, figure.askedInClause))
      );
    });
  }

  return (source) =>
    added.every(
      (number) =>
        numbersOf(subjectOf(source)).includes(number) ||
        figures.some(
          (figure) =>
            figure.source === source &&
            figure.number === number &&
            !isReplaced(figure) &&
            !isOutdone(figure),
        ),
    );
}
