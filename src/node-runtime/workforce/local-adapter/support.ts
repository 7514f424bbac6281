// Finds the source that a model's answer rests on, by the answer's own words. What a model says about
// its sources proves nothing, and a small one cites all of them or none.

import { quotableParts } from './quotable-parts.js';
import { type Source, subjectOf } from './sources.js';
import { askedTerms, stemsOf } from './terms.js';

/**
 * Of all words of an answer, a source must have this share. Right answers put by hand into words of
 * their own had 67 % or more, and most inventions 50 % or less.
 */
const LEAST_FOUND = 0.6;
const MOST_PASSAGES = 3;

const NUMBER_WORDS = 'two three four five six seven eight nine ten eleven twelve'.split(' ');
const NUMBER_WORD = new RegExp(`\\b(?:${NUMBER_WORDS.join('|')})\\b`, 'gi');
const STEP_NUMBER = /^[\s*#•-]*\d\d?[.)][\s*]/gm;

/** "$1,500.00" and "1500" are one number, and so are "9:00" and "9" and "nine". */
function numbersOf(text: string): string[] {
  const digits = text
    .replace(STEP_NUMBER, '')
    .replace(NUMBER_WORD, (word) => String(NUMBER_WORDS.indexOf(word.toLowerCase()) + 2));
  return (digits.match(/\d+(?:[.,:]\d+)*/g) ?? []).map((number) =>
    number
      .replace(/,(?=\d{3}(?!\d))/g, '')
      .replace(/[,:]/g, '.')
      .replace(/\.0+$/, '')
      .replace(/^0+(?=\d)/, ''),
  );
}

const isNumber = (stem: string): boolean => /^\d+$/.test(stem) || NUMBER_WORDS.includes(stem);

/**
 * The stemmer knows only English. Words of another script count as the same when only their endings
 * differ.
 */
function isAmong(stem: string, stems: ReadonlySet<string>): boolean {
  if (stems.has(stem)) return true;
  if (/^\p{Script=Latin}|^\d/u.test(stem)) return false;
  return [...stems].some((other) => {
    let shared = 0;
    while (shared < stem.length && stem[shared] === other[shared]) shared += 1;
    return shared >= 3 && shared >= 0.6 * Math.max(stem.length, other.length);
  });
}

/** A text's words and numbers, which are counted alike. */
function termsOf(text: string, stems: Iterable<string>): Set<string> {
  return new Set([...[...stems].filter((stem) => !isNumber(stem)), ...numbersOf(text)]);
}

const textOf = (source: Source): string => `${subjectOf(source)}\n${source.content}`;

const isEcho = (answer: string, question: string): boolean => {
  const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  const asked = new Set(wordsOf(question));
  return wordsOf(answer).every((word) => asked.has(word));
};

/**
 * The source that contains most of a statement's words, and also most of those that the question
 * doesn't have.
 */
function supporterOf(
  statement: string,
  question: string,
  sources: readonly Source[],
): Source | undefined {
  const asked = termsOf(question, stemsOf(question));
  const claimed = [...termsOf(statement, askedTerms(statement).keys())];
  const added = claimed.filter((term) => !isAmong(term, asked));
  const restated = claimed.filter((term) => isAmong(term, asked));
  const rated = sources.map((source) => {
    const text = textOf(source);
    const terms = termsOf(text, stemsOf(text));
    const isFound = (term: string): boolean => isAmong(term, terms);
    const found = claimed.filter(isFound).length;
    const isBorneOut =
      found >= Math.max(1, claimed.length * LEAST_FOUND) &&
      // For "Helen's address is St. Anne's hall", a source that has the hall but says nothing on
      // Helen is not enough.
      (restated.length === 0 || restated.some(isFound)) &&
      added.every((term) => !/^\d/.test(term) || isFound(term)) &&
      (added.length === 0 || added.filter(isFound).length * 2 > added.length);
    return { source, found: isBorneOut ? found : 0 };
  });
  // Equal ones keep their order, best first.
  const [best] = rated.sort((left, right) => right.found - left.found);
  return best && best.found > 0 ? best.source : undefined;
}

const NEGATION = /\b(?:no|not|never|nobody|none|nothing|neither|cannot|without)\b|n['’]t\b/i;

/**
 * "No, we don't add GST" has every word of "We add 5% GST". An answer that adds nothing to the question
 * is only a yes or a no, and must deny what its passage denies.
 */
function isContradicted(answer: string, question: string, source: Source): boolean {
  const asked = stemsOf(question);
  const claimed = [...askedTerms(answer).keys()];
  if (claimed.some((stem) => !asked.has(stem))) return false;
  const [passage] = passagesBehind(answer, question, [source]);
  return passage !== undefined && NEGATION.test(answer) !== NEGATION.test(passage.text);
}

/** The sources that an answer to a question rests on; none when they don't bear it out. */
export function supportersOf(
  answer: string,
  question: string,
  sources: readonly Source[],
): Source[] {
  if (isEcho(answer, question)) return [];
  const one = supporterOf(answer, question, sources);
  if (one) return isContradicted(answer, question, one) ? [] : [one];
  const statements = quotableParts(answer);
  const each = statements.map((statement) => supporterOf(statement, question, sources));
  return statements.length > 1 && each.every((source) => source !== undefined)
    ? [...new Set(each)]
    : [];
}

/** The sources that some statement of a draft is taken from. */
export const sourcesOfDraft = (draft: string, task: string, sources: readonly Source[]): Source[] =>
  [
    ...new Set(
      quotableParts(draft)
        .filter((statement) => askedTerms(statement).size > 2)
        .map((statement) => supporterOf(statement, task, sources)),
    ),
  ].filter((source) => source !== undefined);

/**
 * What the sources say on what an answer is about. A passage may contradict the answer, so the words
 * of the question count like the answer's: "Helmets can be returned" is shown with both the sentence
 * on returns and the one on helmets.
 */
export function passagesBehind(
  answer: string,
  question: string,
  sources: readonly Source[],
): { readonly source: Source; readonly text: string }[] {
  const said = `${answer}\n${question}`;
  const terms = termsOf(said, askedTerms(said).keys());
  // The words of the titles occur all over their sources, so they don't show which passage is
  // meant.
  const titles = stemsOf(sources.map(subjectOf).join(' '));
  const particular = [...terms].filter((term) => !isAmong(term, titles));
  const open = new Set(particular.length > 0 ? particular : terms);
  const parts = sources.flatMap((source) =>
    quotableParts(source.content).map((text) => ({
      source,
      text,
      terms: termsOf(text, stemsOf(text)),
    })),
  );
  const chosen = new Set<(typeof parts)[number]>();
  while (chosen.size < MOST_PASSAGES) {
    const coverOf = ({ terms }: (typeof parts)[number]) =>
      [...open].filter((term) => isAmong(term, terms));
    const [best] = parts
      .map((part) => ({ part, cover: coverOf(part) }))
      .sort((left, right) => right.cover.length - left.cover.length);
    if (!best || best.cover.length === 0) break;
    chosen.add(best.part);
    for (const term of best.cover) open.delete(term);
  }
  return parts.filter((part) => chosen.has(part));
}

const PLACEHOLDER = /\[[^\]]*\]/g;
/** Headings and labels, which may have capitals throughout. */
const LABEL = /\*\*[^*\n]*\*\*|^\s*#+ .*$|^[\s\d.)*•-]*[^:.\n]{1,60}:/gm;
const SENTENCE = /[^.!?\n:]+/g;

/** Capitalized words inside a sentence; none where, as in German, they are no sign of a name. */
function namesOf(text: string): string[] {
  const sentences = text.replace(PLACEHOLDER, '').replace(LABEL, '').match(SENTENCE) ?? [];
  const inner = sentences.map((sentence) => {
    const words = sentence.match(/[\p{L}\p{M}][\p{L}\p{M}'’-]*/gu) ?? [];
    const rest = words.slice(1);
    const names = rest.filter((word) => /^\p{Lu}\p{Ll}/u.test(word));
    // Where most words have capitals, they are a heading and not names.
    return { rest, names: names.length * 2 > rest.length && rest.length > 1 ? [] : names };
  });
  const words = inner.reduce((sum, { rest }) => sum + rest.length, 0);
  const names = inner.flatMap((sentence) => sentence.names);
  return names.length * 5 > words ? [] : names;
}

/** The numbers and names of a draft that stand nowhere in what its writer was given. */
export function unfoundedFacts(draft: string, given: string): string[] {
  const known = termsOf(given, stemsOf(given));
  const text = draft.replace(PLACEHOLDER, '').replace(NUMBER_WORD, '');
  const numbers = numbersOf(text).filter((number) => !known.has(number));
  const names = namesOf(draft).filter(
    (name) => ![...stemsOf(name)].every((stem) => known.has(stem)),
  );
  return [...new Set([...numbers, ...names])];
}
