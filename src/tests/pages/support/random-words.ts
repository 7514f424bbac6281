// Remembers what members have written, until somebody who has seen it replaces it or gives it up. Until then it has to show
// somewhere, or its writer has to be asked about it.

import type { Place } from './random-club.js';
import { type Field, wordsIn, wordsKnown } from './random-texts.js';

/** A text that somebody has saved, and what they saw before. */
interface Saved {
  readonly field: Field;
  readonly before: string;
  readonly after: string;
}

/** Names the line in which a word stands by its first word. */
const nameOf = ({ record, name, kind }: Field, line: string): string =>
  [record.entityId, name, kind === 'lines' && wordsIn(line)[0]].join(' ');

export function rememberWords() {
  const words = new Map<string, { readonly member: string; readonly line: string }>();

  return {
    save({ member, windows }: Place, { field, before, after }: Saved): void {
      const kept = new Set(wordsIn(after));
      const known = new Set(windows.flatMap((window) => wordsKnown(window, field.record)));
      for (const line of before.split('\n')) {
        if (wordsIn(line).every((word) => kept.has(word))) continue;
        for (const word of wordsIn(line)) words.delete(word);
        // Whoever replaces a line also gives up what they had written there themselves, if this device knows of it.
        for (const [word, own] of words) {
          const isOwn = own.member === member && own.line === nameOf(field, line);
          if (isOwn && known.has(word)) words.delete(word);
        }
      }
      const seen = new Set(wordsIn(before));
      for (const line of after.split('\n'))
        for (const word of wordsIn(line))
          if (!seen.has(word)) words.set(word, { member, line: nameOf(field, line) });
    },

    /** Somebody has decided against these words. */
    giveUp(some: Iterable<string>): void {
      for (const word of some) words.delete(word);
    },

    writtenBy: (member: string): readonly string[] =>
      [...words].filter(([, each]) => each.member === member).map(([word]) => word),
  };
}

export type Words = ReturnType<typeof rememberWords>;
