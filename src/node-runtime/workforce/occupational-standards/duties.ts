/** Words that nearly every task has, and that so say nothing about a duty. */
const STOP_WORDS = new Set(
  `this that with your their what when which should would could about from into using role
  professional duties responsibilities plan review need make explain describe write prepare specific
  current work source evidence
  all and any are but can did etc for get had has her him his how its let may nor not now off one our
  out own per she the too two use via was who why yet you`.split(/\s+/),
);

const wordsOf = (text: string): string[] =>
  (text.toLowerCase().match(/[a-z]{3,}/g) ?? []).filter((word) => !STOP_WORDS.has(word));

/** The duties that share the most words with a question, in the order of their list. */
export function selectRelevantDuties(
  duties: readonly string[] = [],
  question = '',
  limit = 3,
): string[] {
  if (!Array.isArray(duties)) return [];
  const asked = new Set(wordsOf(question));
  return duties
    .map((duty: string, position) => ({
      duty,
      position,
      score: wordsOf(duty).filter((word) => asked.has(word)).length,
    }))
    .sort((a, b) => b.score - a.score)
    .slice(0, limit)
    .sort((a, b) => a.position - b.position)
    .map(({ duty }) => duty);
}
