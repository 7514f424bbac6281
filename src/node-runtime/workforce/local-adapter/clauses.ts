// Finds an answer that joins what its source keeps apart, or says what it denies. From "Leo must not eat
// nuts, Mia no eggs", a small model tells that Mia must not eat nuts.

import { withPlainNumbers } from './numbers.js';
import { type Source, subjectOf } from './sources.js';
import { isAmong, PLAIN_WORDS, stemsOf } from './terms.js';

export const SENTENCE = /(?<=[.!?]["”')]?) +|(?<=[。！？])|\n+/u;
export const CLAUSE = /[,;] +|[，、；]|(?<! ) +(?=(?:and|or|but|while|et|ou|und|oder|y) )/u;

export const NEGATION =
  /\b(?:no|not|never|nobody|none|nothing|neither|cannot|without|ne|pas|jamais|nunca|nicht|kein\w*|nie)\b|n['’]t\b|不|没|沒|ません|ない|ไม่|ห้าม/i;
const EACH_NEGATION = new RegExp(NEGATION, 'gi');
/** With these an answer can say in other words what its source denies. */
const RESERVATION = /\b(?:only|except|instead|unless|until)\b/i;

/** "Nobody rows without a light" demands one. */
const isDenied = (clause: string): boolean =>
  // In French, "ne" and "pas" are one negation.
  (clause.replace(/\bne\b/gi, '').match(EACH_NEGATION) ?? []).length % 2 === 1;

type Stems = ReadonlySet<string>;

/** What is done at night is often told beside what is done in the morning. */
const [NIGHT = ''] = stemsOf('night');

const meaningOf = (text: string): Stems =>
  new Set(
    [...stemsOf(withPlainNumbers(text))].filter((stem) => stem === NIGHT || !PLAIN_WORDS.has(stem)),
  );

interface Clause {
  readonly stems: Stems;
  readonly isDenied: boolean;
}

function clausesOf(sentence: string): Clause[] {
  const clauses: Clause[] = [];
  let text = '';
  for (const part of sentence.split(CLAUSE)) {
    text += ` ${part}`;
    const stems = meaningOf(text);
    // "On Fridays and Saturdays by eleven" is one clause.
    if (stems.size < 2) continue;
    clauses.push({ stems, isDenied: isDenied(text) });
    text = '';
  }
  return text ? [...clauses, { stems: meaningOf(text), isDenied: isDenied(text) }] : clauses;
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
  function isOthers(clause: Clause, neighbours: readonly Clause[]): boolean {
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

/** "Guests pay $12 on Sunday", from "Guests don't pay on Sundays. On other days a guest pays $12". */
function affirmsDenied(statement: string, said: Stems, clauses: readonly Clause[]): boolean {
  // The "no" that answers a question denies nothing else.
  const plain = statement.replace(/^no,/i, '');
  if (NEGATION.test(plain) || RESERVATION.test(plain)) return false;
  return [...said].some((term) => {
    const places = clauses.filter(({ stems }) => isAmong(term, stems));
    return places.length > 0 && places.every((clause) => clause.isDenied);
  });
}

export function misreadsClauses(answer: string, question: string, source: Source): boolean {
  const asked = meaningOf(question);
  const title = meaningOf(subjectOf(source));
  const sentences = source.content.split(SENTENCE).map(clausesOf);
  return answer.split(SENTENCE).some((statement) => {
    const said = meaningOf(statement);
    const particular = new Set([...said].filter((term) => !isAmong(term, title)));
    return (
      affirmsDenied(statement, particular, sentences.flat()) || joinsClauses(said, asked, sentences)
    );
  });
}
