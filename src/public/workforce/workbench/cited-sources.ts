// The node runs this module too.

// What an answer rests on. Answers name their sources by id, by the digest of the text that was read, or both.

import { fieldsOf, listOf } from '../../common/fields.js';
import type { Records, Roster } from './roster.js';

/** How answers name what people taught an employee from its own work. Only the node has the text of that. */
export const REVIEWED_EXPERIENCE = 'telk-reviewed-experience:';

export type Sources = Pick<Roster, 'training' | 'knowledge'>;

export const citedBy = (sourceHashes: unknown): readonly unknown[] =>
  listOf(sourceHashes).flatMap((entry) => {
    const { id, sha256 } = fieldsOf(entry);
    return [entry, id, sha256];
  });

/** The lessons and the knowledge that an answer rests on. */
export function sourcesOf(
  { training, knowledge }: Sources,
  { sourceHashes }: { readonly sourceHashes?: unknown },
): Records {
  const cited = new Set(citedBy(sourceHashes));
  cited.delete(undefined);
  return [...training, ...knowledge].filter(
    ({ id, values }) => cited.has(id) || cited.has(values.sourceSha256),
  );
}

/** The lessons behind an answer, also those behind the knowledge that VESK was taught from others. */
export function lessonsBehind(
  roster: Sources,
  answer: { readonly sourceHashes?: unknown },
): Records {
  const found = new Set<Records[number]>(sourcesOf(roster, answer));
  // A set also hands out what is added to it on the way.
  for (const { type, values } of found) {
    if (type === 'ai-knowledge') for (const source of sourcesOf(roster, values)) found.add(source);
  }
  return [...found].filter(({ type }) => type === 'ai-training');
}
