// The words by which a question is compared with a passage.

import { stemmer as englishStem } from 'stemmer';

const wordSet = (words: string): ReadonlySet<string> => new Set(words.trim().split(/\s+/));

const STOP_WORDS = wordSet(`
  a about above after again all also am an and another any anybody anyone anything are as at be
  because been before being below between both but by can cannot could did do does doing done don
  down during each either else ever every for from get gets getting go goes going got had has have
  having he her here him his how i if in into is isn it its just like ll many may me might more
  most much must my no nor not now of off often on once one only onto or other our ours out over
  own per re really s same shall she should so some somebody someone something still such t than
  that the their them then there these they this those through to too under until up us usually ve
  very was we were what when where whether which while who whom whose why will with within without
  would yes you your`);

/** Words that say how to answer, not what about. They count in a passage and not in a question. */
const ASKING_WORDS = wordSet(`
  allowed answer brief describe draft explain give happen happens hello help hey hi know let list
  long look make need needed needs outline please policy prepare procedure provide question rule
  rules say says short show summarise summarize summary supposed take tell thank thanks time use
  using vesk want write`);

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];

/** Without its ending, "dues" would be "due". */
const stemmer = (word: string): string => (word === 'dues' ? word : englishStem(word));

/** Everyday words that people use for one another when they ask, and verbs that change irregularly. */
const ALIKE = [
  'take took taken',
  'bring brought',
  'hold held',
  'keep kept',
  'write wrote written',
  'choose chose chosen',
  'send sent',
  'sell sold',
  'lend lent',
  'lose lost',
  'meet met',
  'cost fee price charge dues',
  'buy bought purchase',
  'pay paid payment due',
  'child children kid',
  'rubbish garbage trash',
  'night dark overnight',
  'begin start',
  'repair fix mend',
  'broken damage',
  'clean wash rinse',
  'shop store',
  'cash money',
  'sick ill',
  'phone telephone',
  'holiday vacation',
  'staff employee',
  'food feed fed eat',
];

const firstAlike: ReadonlyMap<string, string> = new Map(
  ALIKE.flatMap((line) => {
    const stems = line.split(' ').map((word) => stemmer(word));
    return stems.map((stem) => [stem, stems[0] ?? stem] as const);
  }),
);

/** Stemming is slow, and all lessons of an organization are compared with a question. */
const knownStems = new Map<string, string>();
const MOST_KNOWN_STEMS = 50_000;

function stemOf(word: string): string {
  const known = knownStems.get(word);
  if (known !== undefined) return known;
  const plain = stemmer(word.normalize('NFD').replace(/\p{M}/gu, ''));
  const stem = firstAlike.get(plain) ?? plain;
  if (knownStems.size >= MOST_KNOWN_STEMS) knownStems.clear();
  knownStems.set(word, stem);
  return stem;
}

export const stemsOf = (text: string): ReadonlySet<string> =>
  new Set(
    wordsOf(text)
      .filter((word) => !STOP_WORDS.has(word))
      .map(stemOf),
  );

/** What a question is about: each stem, with the word as the question has it. */
export const askedTerms = (question: string): ReadonlyMap<string, string> =>
  new Map(
    wordsOf(question)
      .filter((word) => !STOP_WORDS.has(word) && !ASKING_WORDS.has(word))
      .map((word) => [stemOf(word), word]),
  );
