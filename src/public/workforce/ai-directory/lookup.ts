// The node runs this module too.

import type { DirectoryProfile } from './profile.js';
import { AI_DIRECTORY } from './profiles.js';

const byId = new Map(AI_DIRECTORY.map((profile) => [profile.id, profile]));

// Made once: the directory browser filters on every key stroke.
const searchTexts = AI_DIRECTORY.map((profile) =>
  [
    profile.name,
    profile.title,
    profile.department,
    profile.specialty,
    profile.mission,
    profile.industryTitle,
  ]
    .join(' ')
    .toLowerCase(),
);

export const directoryPreset = (id: string): DirectoryProfile | undefined => byId.get(id);

const wordsOf = (text: string): string =>
  ` ${text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')}`;

/** Whether a word of the profile's name or job begins with the query, as “Event Producer” with “event”. */
export const isNamedBy = ({ name, title }: DirectoryProfile, query: string): boolean =>
  wordsOf(`${name} ${title}`).includes(wordsOf(query));

/**
 * The profiles of a group and an industry ("all" for any) whose texts hold the query. Cross-industry
 * roles belong to every industry.
 */
export function directoryByGroup(
  groupId = 'all',
  query = '',
  industryId = 'all',
): DirectoryProfile[] {
  const wanted = query.trim().toLowerCase();
  return AI_DIRECTORY.filter(
    (profile, position) =>
      (groupId === 'all' || profile.groupId === groupId) &&
      (industryId === 'all' ||
        profile.industryId === industryId ||
        profile.industryId === 'cross-industry') &&
      searchTexts[position]?.includes(wanted),
  );
}
