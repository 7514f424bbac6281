// Finds an answer that joins what its source keeps apart, or says what it denies. From "Leo must not eat
// nuts, Mia no eggs", a small model tells that Mia must not eat nuts.

import { withPlainNumbers } from './numbers.js';
import { quotableParts } from './quotable-parts.js';
import { type Source, subjectOf } from './sources.js';
import { askedTerms, isAmong, PLAIN_WORDS, stemsOf } from './terms.js';

export const SENTENCE = /(?<=[.!?]["”')]?) +|(?<=[。！？])|\n+/u;
/** "The video, which takes eight minutes" is one clause. */
export const CLAUSE =
  /[,;] +(?!(?:which|who|whose|where) )|[，、；]|(?<! ) +(?=(?:and|or|but|while|et|ou|und|oder|y) )/u;
/** Whoever is named before does this as well: "and locks the office", but not "and the cook …", "and Ben …". */
const SAME_SUBJECT =
  /^(?:(?:and|or|but|then|et|ou|und|oder|y) )*(?!(?:the|an?|my|our|your|his|her|its|their|no|each|every|all|both|les?|la|l['’]\w+|der|die|das|el|los|las) )\p{Ll}/u;

const NEGATION =
  /\b(?:no|not|never|nobody|none|nothing|neither|cannot|without|forbidden|prohibited|banned|ne|pas|jamais|interdite?s?|nunca|prohibid[oa]s?|nicht|kein\w*|nie|verboten)\b|n['’]t\b|不|没|沒|禁止|ません|ない|ไม่|ห้าม/i;
const EACH_NEGATION = new RegExp(NEGATION, 'gi');
/** The "no" that answers a question denies nothing else. */
const PLAIN_NO = /^(?:no,|不\p{L}{0,2}[,，、]|[没沒]有[,，、])/iu;
/** With these an answer can say in other words what its source denies. */
const RESERVATION = /\b(?:only|except|instead|unless|until)\b/i;

// In French, "ne" and "pas" are one negation.
const negationsIn = (text: string): number =>
  (text.replace(/\bne\b/gi, '').match(EACH_NEGATION) ?? []).length;

/** A text in which "closed" is the negation that it is: a shop that is closed on Sunday isn't open then. */
export const withPlainDenials = (text: string): string => text.replace(/\bclosed\b/gi, 'not open');

type Stems = ReadonlySet<string>;

/** What is done at night is often told beside what is done in the morning. */
const [NIGHT = ''] = stemsOf('night');

const meaningOf = (text: string): Stems =>
  new Set(
    [...stemsOf(withPlainNumbers(text))].filter((stem) => stem === NIGHT || !PLAIN_WORDS.has(stem)),
  );

interface Clause {
  readonly text: string;
  readonly stems: Stems;
  /** The words of which it says no. */
  readonly denied: Stems;
  readonly hasSameSubject: boolean;
}

/** "Do not move somebody who has fallen" doesn't deny that anybody falls. */
const CONDITION = /\b(?:who|whom|whose|whoever|which|that|when|while|if)\b.*$/i;

function deniedIn(clause: string): Stems {
  const main = clause.replace(CONDITION, '');
  if (negationsIn(main) === 0 && negationsIn(clause) % 2 === 1) {
    const place = clause.search(NEGATION);
    const condition = clause.slice(main.length, place).replace(/^\w+/, '');
    // "Whoever cannot come tells Ada" denies only its condition, "Whoever smells gas must not smoke" the rest.
    if (meaningOf(condition).size === 0) return new Set();
    const said = meaningOf(clause.slice(place).replace(EACH_NEGATION, ''));
    return said.size > 0 ? said : meaningOf(clause);
  }
  // "Nobody rows without a light" demands one.
  if (negationsIn(main) % 2 === 0) return new Set();
  const stems = meaningOf(main.replace(EACH_NEGATION, ''));
  // "Nobody goes out when there is wind" speaks of the wind alone.
  return stems.size > 0 ? stems : meaningOf(clause);
}

function clausesOf(sentence: string): Clause[] {
  const clauses: Clause[] = [];
  let text = '';
  const add = (stems: Stems): void => {
    const hasSameSubject = clauses.length > 0 && SAME_SUBJECT.test(text.trim());
    clauses.push({ text, stems, denied: deniedIn(text), hasSameSubject });
    text = '';
  };
  for (const part of sentence.split(CLAUSE)) {
    text += ` ${part}`;
    const stems = meaningOf(text);
    // "On Fridays and Saturdays by eleven" is one clause.
    if (stems.size >= 2) add(stems);
  }
  if (text) add(meaningOf(text));
  return clauses;
}

/**
 * Whether a statement is the subject of one clause with a later one that goes on from it: "Ingrid gives out
 * the plots", from "Ingrid waters the beds and gives out the plots".
 */
function goesOn(said: Stems, clause: Clause, between: readonly Clause[], later: Clause): boolean {
  const statement = [...said];
  const opening = [...clause.stems];
  const subject = statement.findIndex((stem, place) => stem !== opening[place]);
  const rest = statement.slice(subject);
  const [verb] = later.stems;
  return (
    subject > 0 &&
    rest[0] === verb &&
    rest.every((stem) => later.stems.has(stem) || !clause.stems.has(stem)) &&
    [...between, later].every(({ hasSameSubject }) => hasSameSubject)
  );
}

const sharedBy = (terms: Iterable<string>, stems: Stems): string[] =>
  [...terms].filter((term) => isAmong(term, stems));

/** "The plants are watered by Leo", from "Mia waters the plants, Leo empties the dishwasher". */
function joinsClauses(said: Stems, asked: Stems, sentences: readonly (readonly Clause[])[]) {
  const restated = sharedBy(said, asked);
  const added = [...said].filter((term) => !isAmong(term, asked));
  const addedIn = ({ stems }: Clause): number => sharedBy(added, stems).length;
  const most = Math.max(0, ...sentences.flat().map(addedIn));

  /** Whether a clause speaks of something else, and its neighbour of what was asked about. */
  function isOthers(clause: Clause, sentence: readonly Clause[]): boolean {
    const place = sentence.indexOf(clause);
    const neighbours = sentence.filter(
      (other, at) => at <= place || !goesOn(said, clause, sentence.slice(place + 1, at), other),
    );
    const { stems } = clause;
    const words = [...stems];
    const isSaid = (stem: string): boolean => isAmong(stem, said);
    const isOwn = (stem: string): boolean => !isSaid(stem) && !isAmong(stem, asked);
    const hasMissing = (other: Clause): boolean =>
      restated.some((term) => isAmong(term, other.stems) && !isAmong(term, stems));
    // A clause can leave out what was said before it, but not what comes after it.
    const later = neighbours.slice(neighbours.indexOf(clause) + 1);
    if (later.some((other) => addedIn(other) < most && hasMissing(other))) return words.some(isOwn);
    // In "the basses at 8 pm in the hall", only what stands before the basses could be another subject.
    const isShared = sharedBy(restated, stems).length > 0;
    const subject = isShared ? words.slice(0, words.findIndex(isSaid)) : words;
    return (
      neighbours.some((other) => addedIn(other) === 0 && hasMissing(other)) && subject.some(isOwn)
    );
  }

  return (
    most > 0 &&
    sentences.every((clauses) =>
      clauses.every((clause) => addedIn(clause) < most || isOthers(clause, clauses)),
    )
  );
}

/** "A trainer brings the cake", from "One of our trainers is there. The parents bring the cake." */
function joinsParts(said: Stems, asked: Stems, parts: readonly Stems[]): boolean {
  const restated = sharedBy(said, asked);
  const added = [...said].filter((term) => !isAmong(term, asked));
  const addedIn = (part: Stems): number => sharedBy(added, part).length;
  const most = Math.max(0, ...parts.map(addedIn));
  return (
    most > 0 &&
    restated.length > 0 &&
    parts.some((part) => sharedBy(restated, part).length === restated.length) &&
    parts.every((part) => addedIn(part) < most || sharedBy(restated, part).length === 0)
  );
}

/** "Guests pay $12 on Sunday", from "Guests don't pay on Sundays. On other days a guest pays $12". */
function affirmsDenied(statement: string, said: Stems, clauses: readonly Clause[]): boolean {
  const plain = statement.replace(PLAIN_NO, '');
  if (NEGATION.test(plain) || RESERVATION.test(plain)) return false;
  return [...said].some((term) => {
    const places = clauses.filter(({ stems }) => isAmong(term, stems));
    return places.length > 0 && places.every(({ denied }) => isAmong(term, denied));
  });
}

/**
 * Whether an answer affirms what a passage denies, or the other way round. What counts is the last clause
 * that has a word of its own about it: "The rye bread contains nuts, the white bread does not."
 */
export function isOpposite(answer: string, passage: string): boolean {
  const own = negationsIn(answer.replace(PLAIN_NO, ''));
  const open = new Set(askedTerms(withPlainNumbers(answer)).keys());
  let negations = 0;
  // "Do not touch it while it is hot" forbids that. Only behind a comma does "while" begin something else.
  const joined = passage.replace(/(?<![,;]) while /gi, ' when ');
  for (const { text } of joined.split(SENTENCE).flatMap(clausesOf)) {
    const found = sharedBy(open, stemsOf(withPlainNumbers(text)));
    if (found.length > 0) negations = negationsIn(text);
    for (const stem of found) open.delete(stem);
  }
  // "Only allowed on weekdays" denies any other day.
  if (negations === 0 && /\bonly\b/i.test(passage)) return own > 0 !== open.size > 0;
  // "Forbidden without consent" is not simply "allowed".
  return own % 2 !== negations % 2 || own > 0 !== negations > 0;
}

/** "Breakfast is not included in the price", from "It is included in the price". */
export const deniesPlainly = (answer: string, passage: string): boolean =>
  negationsIn(answer.replace(PLAIN_NO, '')) % 2 === 1 &&
  negationsIn(passage) === 0 &&
  !RESERVATION.test(passage) &&
  [...meaningOf(answer)].every((stem) => isAmong(stem, meaningOf(passage)));

export function misreadsClauses(answer: string, question: string, source: Source): boolean {
  const plainQuestion = withPlainDenials(question);
  const asked = meaningOf(plainQuestion);
  const title = meaningOf(subjectOf(source));
  const content = withPlainDenials(source.content);
  const sentences = content.split(SENTENCE).map(clausesOf);
  const parts = quotableParts(content).map(meaningOf);
  return withPlainDenials(answer)
    .split(SENTENCE)
    .some((statement) => {
      const said = meaningOf(statement);
      const particular = new Set([...said].filter((term) => !isAmong(term, title)));
      // "When is the bar closed?" – "On Tuesday."
      const isRest = NEGATION.test(plainQuestion) && sharedBy(said, asked).length === 0;
      return (
        (!isRest && affirmsDenied(statement, particular, sentences.flat())) ||
        joinsClauses(said, asked, sentences) ||
        joinsParts(particular, asked, parts)
      );
    });
}
