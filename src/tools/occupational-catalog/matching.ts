// Finds a role's occupation in one classification: by an equal title, or by a code that we picked.
// Similar titles are never guessed at.

import type { DirectoryProfile } from '../../public/workforce/ai-directory.js';
import { grouped } from './tables.js';

interface Occupation {
  readonly code: string;
  /** In the plural, as both classifications have it. */
  readonly title: string;
  readonly otherTitles: readonly string[];
  readonly duties: readonly string[];
}

const keyOf = (title: string): string => title.toLowerCase();

/** Beginnings of words, so that "planning" meets "planner". */
const stemsOf = (text: string): Set<string> => new Set(text.toLowerCase().match(/\b[a-z]{5}/g));

/** How much of what a role is about occurs in an occupation. Its title counts most. */
function closeness(profile: DirectoryProfile, occupation: Occupation): number {
  const inTitle = stemsOf(occupation.title);
  const inDuties = stemsOf(occupation.duties.join(' '));
  return [...stemsOf(`${profile.title} ${profile.industryTitle} ${profile.specialty}`)].reduce(
    (sum, stem) => sum + (inTitle.has(stem) ? 3 : 0) + (inDuties.has(stem) ? 1 : 0),
    0,
  );
}

export function createMatcher<Listed extends Occupation>(occupations: readonly Listed[]) {
  const listedAs = grouped(
    occupations.flatMap((occupation) =>
      [occupation.title, ...occupation.otherTitles].map((alias, place) => {
        const key = place === 0 ? keyOf(alias).replace(/s$/, '') : keyOf(alias);
        return [key, { occupation, alias }] as const;
      }),
    ),
  );

  function entry(occupation: Listed, alias: string | null) {
    const { otherTitles: _, ...quoted } = occupation;
    return {
      ...quoted,
      matchedAlias: alias,
      ...(alias === null
        ? ({ matchMethod: 'picked-code', confidence: 'related-occupation', score: 0.5 } as const)
        : ({ matchMethod: 'equal-title', confidence: 'title-match', score: 1 } as const)),
    };
  }

  return (profile: DirectoryProfile, pickedCode?: string) => {
    const listed = listedAs(keyOf(profile.title));
    const picked = occupations.find(({ code }) => code === pickedCode);
    if (picked) {
      return entry(picked, listed.find(({ occupation }) => occupation === picked)?.alias ?? null);
    }
    // Many a title is listed under several occupations: the one named for it wins, else the closest.
    const best =
      listed.find(({ occupation, alias }) => alias === occupation.title) ??
      listed
        .map((candidate) => ({ candidate, points: closeness(profile, candidate.occupation) }))
        .sort((a, b) => b.points - a.points)[0]?.candidate;
    return best ? entry(best.occupation, best.alias) : null;
  };
}
