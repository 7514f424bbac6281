// What is said above each text that a language model wrote. A question's answer is compared with its
// sources; a draft may say whatever it likes, and nobody could tell the two apart.

import { cutText, oneLine } from '../../../public/common/text.js';

const UNCHECKED = ': nothing in it was checked.';
const LONGEST_TITLE = 100;
const NOTE = new RegExp(`^A (?:draft|review)${UNCHECKED}.*\\n\\n`);

export function draftNote(isReview: boolean, lessons: readonly string[]): string {
  const titles = lessons.map((title) => `“${cutText(oneLine(title), LONGEST_TITLE)}”`);
  const given = titles.length > 0 ? ` Lessons that it was given: ${titles.join(', ')}.` : '';
  return `A ${isReview ? 'review' : 'draft'}${UNCHECKED}${given}`;
}

/** The draft itself, for the colleague who goes on with it or reviews it. */
export const withoutDraftNote = (draft: string): string => draft.replace(NOTE, '');
