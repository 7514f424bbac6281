// What an employee says about its own answer, each in a paragraph of its own. It is true of that answer
// alone: taught to somebody with the rest, "No language model is set up" would be quoted ever after.

import { NOTHING_MATCHES } from '../../../public/workforce/work-text.js';

export const NO_MODEL = 'No language model is set up, so I can only quote what I was taught.';
/** Above the quotes that answer a question. They may speak of something near it. */
export const FITS_BEST = 'In what I was taught, this fits your question best:';
/** When neither the question's words nor the model led to an answer. */
export const WITHHELD =
  'I found no answer that my sources bear out, so I can only quote what I was taught.';
export const ONLY_ONE_LEARNS = 'A lesson reaches only the AI employee to whom it was taught.';
export const NOT_MENTIONED = 'Not mentioned there: ';
export const TO_CHECK = 'To check, since neither the task nor a source has it: ';

const NOTES = [
  NO_MODEL,
  FITS_BEST,
  WITHHELD,
  NOTHING_MATCHES,
  ONLY_ONE_LEARNS,
  NOT_MENTIONED,
  TO_CHECK,
];

export const withoutNotes = (answer: string): string =>
  answer
    .split('\n\n')
    .filter((paragraph, place) =>
      // An organization's guard may have put a notice in front of the first one.
      NOTES.every((note) =>
        place === 0 ? !paragraph.includes(note) : !paragraph.startsWith(note),
      ),
    )
    .join('\n\n');
