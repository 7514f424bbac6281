// Scores the directory's roles against an objective by the words that they share. It helps to choose
// a role and says nothing about competence.

import { is } from '../../../public/common/shapes.js';
import { compareTexts } from '../../../public/common/text.js';
import { NAME_SPELLINGS } from '../../../public/voice/vesk-name.js';
import { AI_DIRECTORY, type DirectoryProfile } from '../../../public/workforce/ai-directory.js';
import { MANAGER_TEMPLATE } from '../../../public/workforce/named-employees.js';

export const VESK_STAFFING_DIRECTORY_SCHEMA = 'wovent.vesk.staff-directory.v1';

const EXACT_TITLE_SCORE = 30;
const LOWEST_SCORE = 5;

const STOP_WORDS = new Set([
  ...`about above across after again against also and another assist assistant build business company
  complete create currently deliver draft employee employees evidence for from help into make manage
  management need needs organization our please prepare project provide role roles specialist
  specialists staff team that the their them these this those using verify want what when which with
  work`.split(/\s+/),
  ...NAME_SPELLINGS,
]);

const normalize = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();

const wordsOf = (text: string): string[] =>
  [...new Set(normalize(text).split(' '))].filter(
    (word) => word.length >= 3 && !STOP_WORDS.has(word),
  );

/**
 * A profile with the score of each of its words. A word that occurs in several of its texts gets
 * the score of each.
 */
function indexProfile(profile: DirectoryProfile) {
  const weights = new Map<string, number>();
  for (const [text, weight] of [
    [profile.title, 10],
    [profile.specialty, 4],
    [profile.mission, 2],
    [profile.department, 2],
    [profile.industryTitle || profile.industryId, 2],
  ] as const) {
    for (const word of wordsOf(text)) weights.set(word, (weights.get(word) ?? 0) + weight);
  }
  return { profile, weights, phrase: normalize(profile.title) };
}

let index: readonly ReturnType<typeof indexProfile>[] | undefined;

export function rankDirectorySpecialists(
  objective: string,
  { max = 8 }: { readonly max?: number } = {},
) {
  if (!is.text({ min: 12, max: 900 })(objective) || !is.integer({ min: 1, max: 30 })(max)) {
    throw new Error('VESK specialist match requires a bounded objective and candidate limit');
  }
  index ??= AI_DIRECTORY.filter(({ id }) => id !== MANAGER_TEMPLATE).map(indexProfile);
  const text = ` ${normalize(objective)} `;
  const words = wordsOf(objective);
  return index
    .map(({ profile: { id, title, industryId }, weights, phrase }) => {
      const exactTitle = phrase.length >= 8 && text.includes(` ${phrase} `);
      const matchedTerms = words.filter((word) => weights.has(word));
      const score = matchedTerms.reduce(
        (sum, word) => sum + (weights.get(word) ?? 0),
        exactTitle ? EXACT_TITLE_SCORE : 0,
      );
      const source = 'authoritative-515-role-directory';
      return { id, title, industryId, exactTitle, score, matchedTerms, source } as const;
    })
    .filter(({ score }) => score >= LOWEST_SCORE)
    .sort(
      (a, b) =>
        b.score - a.score ||
        Number(b.exactTitle) - Number(a.exactTitle) ||
        compareTexts(a.id, b.id),
    )
    .slice(0, max);
}
