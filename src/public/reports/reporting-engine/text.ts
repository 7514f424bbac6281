// The node runs this module too.

import { textOf } from '../../common/text.js';

/** A value as text on one line. */
export const clean = (value: unknown): string =>
  textOf(value)
    .replaceAll(/\p{Cc}/gu, (character) => (character > '\u007f' ? character : ' '))
    .trim();
