// What is said above and below a text that a language model wrote. The answer to a question is a quote; a
// draft may say whatever it likes, and nobody could tell the two apart.

import { cutText, oneLine } from '../../../public/common/text.js';

const UNCHECKED = ': nothing in it was checked.';
const LONGEST_TITLE = 100;
/** An organization's guard may have put a notice in front of it, on the same line. */
const NOTE = new RegExp(`^(?:.{0,200}\\. )?A (?:draft|review)${UNCHECKED}.*\\n\\n`);

export function draftNote(isReview: boolean, lessons: readonly string[]): string {
  const titles = lessons.map((title) => `“${cutText(oneLine(title), LONGEST_TITLE)}”`);
  const given = titles.length > 0 ? ` Lessons that it was given: ${titles.join(', ')}.` : '';
  return `A ${isReview ? 'review' : 'draft'}${UNCHECKED}${given}`;
}

/** Stands below a review, or a text that goes on from a draft, whose writer didn't get all of the draft. */
export const READ_IN_PART =
  '\n\nOnly the beginning of the colleague’s draft was read, since it was too long.';

/** The draft itself, for the colleague who goes on with it or reviews it. */
export const withoutDraftNote = (draft: string): string =>
  draft.replace(NOTE, '').replace(READ_IN_PART, '');
