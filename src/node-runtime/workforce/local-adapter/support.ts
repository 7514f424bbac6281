// Finds the source that a model's answer rests on, by the answer's own words. What a model says about
// its sources proves nothing, and a small one cites all of them or none.

import { deniesPlainly, isOpposite, misreadsClauses, withPlainDenials } from './clauses.js';
import { figureCheck } from './figures.js';
import { digitsOf, isNumber, numbersOf } from './numbers.js';
import { quotableParts } from './quotable-parts.js';
import { type Source, subjectOf } from './sources.js';
import { swapsWord } from './swapped-word.js';
import { askedTerms, COST, isAmong, PLAIN_WORDS, stemsOf, wordsOf } from './terms.js';

/**
 * Of all words of an answer, a source must have this share. Right answers put by hand into words of
 * their own had 67 % or more, and most inventions 50 % or less.
 */
const LEAST_FOUND = 0.6;
const MOST_PASSAGES = 3;

/** A text's words and numbers, which are counted alike. */
function termsOf(text: string, stems: Iterable<string>): Set<string> {
  return new Set([...[...stems].filter((stem) => !isNumber(stem)), ...numbersOf(text)]);
}

/** Numbers say more than words, and have a check of their own. */
const weightOf = (terms: readonly string[]): number =>
  terms.reduce((sum, term) => sum + (/^\d/.test(term) ? 2 : 1), 0);

const textOf = (source: Source): string => `${subjectOf(source)}\n${source.content}`;

const QUESTION_WORD =
  /^(?:who\w*|what|when|where|which|why|how|wer|wen|wem|was|wann|wo|wie|warum|welche\w*|qui|que|quand|où|comment|combien|pourquoi|quel\w*|qué|quién|cuándo|dónde|cómo|cuánt\w*)$/;

const asksYesOrNo = (question: string): boolean =>
  /[?？؟]\s*$/.test(question) && !QUESTION_WORD.test(wordsOf(question)[0] ?? '');

/** "The café is open" has only words of "Is the café open?", and answers it. */
function isEcho(answer: string, question: string): boolean {
  const asked = wordsOf(question);
  const said = wordsOf(answer);
  if (!said.every((word) => asked.includes(word))) return false;
  let place = 0;
  for (const word of asked) if (word === said[place]) place += 1;
  const isInOrder = place === said.length;
  return isInOrder || !asksYesOrNo(question);
}

/**
 * The source that contains most of a statement's words, and also most of those that the question
 * doesn't have.
 */
function supporterOf(
  statement: string,
  question: string,
  sources: readonly Source[],
): Source | undefined {
  const asked = termsOf(question, stemsOf(withPlainDenials(question)));
  const claimed = [...termsOf(statement, askedTerms(withPlainDenials(statement)).keys())];
  const added = claimed.filter((term) => !isAmong(term, asked));
  // "Up to 12 children can come" restates only the children.
  const restated = claimed.filter(
    (term) => isAmong(term, asked) && (term === COST || !PLAIN_WORDS.has(term)),
  );
  const hasRightFigures = figureCheck(statement, question, sources);
  const rated = sources.map((source) => {
    const text = textOf(source);
    const terms = termsOf(text, stemsOf(withPlainDenials(text)));
    const isFound = (term: string): boolean => isAmong(term, terms);
    const found = claimed.filter(isFound).length;
    const isBorneOut =
      found >= Math.max(1, claimed.length * LEAST_FOUND) &&
      // For "Helen's address is St. Anne's hall", a source that has the hall but says nothing on
      // Helen is not enough.
      (restated.length === 0 || restated.filter(isFound).length * 2 > restated.length) &&
      (added.length === 0 || weightOf(added.filter(isFound)) * 2 > weightOf(added)) &&
      hasRightFigures(source) &&
      !swapsWord(statement, question, source) &&
      !misreadsClauses(statement, question, source);
    return { source, found, isBorneOut };
  });
  const most = Math.max(...rated.map(({ found }) => found));
  // Equal ones keep their order, best first. Where the source that says most on it doesn't bear an answer
  // out, another one speaks of something else.
  return rated.find(({ found, isBorneOut }) => isBorneOut && found === most)?.source;
}

/**
 * "No, we don't add GST" has every word of "We add 5% GST". An answer that adds nothing to the question
 * is only a yes or a no, and must deny what its passage denies and nothing else.
 */
function isContradicted(answer: string, question: string, source: Source): boolean {
  const asked = stemsOf(withPlainDenials(question));
  const said = withPlainDenials(answer);
  const claimed = [...askedTerms(said).keys()];
  const [passage] = passagesBehind(answer, question, [source]);
  if (!passage) return false;
  const text = withPlainDenials(passage.text);
  const addsWords = claimed.some((stem) => !asked.has(stem));
  if (!addsWords) return isOpposite(said, text);
  return asksYesOrNo(question) && deniesPlainly(said, text);
}

/**
 * "We are open from 8 to 18" is true, but has not one word of "Which microscope do we have?" What is no
 * question tells of something that happened, and a lesson may have other words for that.
 */
function isOffSubject(question: string, sources: readonly Source[]): boolean {
  const asked = [...askedTerms(question).keys()];
  const known = stemsOf(sources.map(textOf).join('\n'));
  const isQuestion = /[?？]\s*$/.test(question);
  return isQuestion && asked.length > 0 && !asked.some((stem) => isAmong(stem, known));
}

/** The sources that an answer to a question rests on; none when they don't bear it out. */
export function supportersOf(
  answer: string,
  question: string,
  sources: readonly Source[],
): Source[] {
  if (isEcho(answer, question)) return [];
  const one = supporterOf(answer, question, sources);
  if (one && isContradicted(answer, question, one)) return [];
  const statements = one ? [answer] : quotableParts(answer);
  const each = one ? [one] : statements.map((part) => supporterOf(part, question, sources));
  const found = each.filter((source) => source !== undefined);
  const isWhole = found.length === statements.length && (one || statements.length > 1);
  return isWhole && !isOffSubject(question, found) ? [...new Set(found)] : [];
}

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

const PLACEHOLDER = /\[[^[\]]*\]/g;
/** Headings and labels, which may have capitals throughout. */
const LABEL = /\*\*[^*\n]*\*\*|^[ \t]*#+ .*$|^[ \t\d.)*•-]*[^:.\n]{1,60}:/gm;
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
  const numbers = digitsOf(draft.replace(PLACEHOLDER, '')).filter((number) => !known.has(number));
  const names = namesOf(draft).filter(
    (name) => ![...stemsOf(name)].every((stem) => known.has(stem)),
  );
  return [...new Set([...numbers, ...names])];
}
