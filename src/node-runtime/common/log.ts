import { format } from 'node:util';

/** How `JSON.parse` quotes the text around a fault. In a damaged file that may be part of a key. */
const QUOTED_SOURCE = /Unexpected token .+? is not valid JSON/gs;

/** Writes to the error output, like `console.error`, what a failure says about itself. */
export const logFailure = (...parts: readonly unknown[]): void =>
  console.error(
    parts
      .map((part) => format(part))
      .join(' ')
      .replace(QUOTED_SOURCE, 'Unexpected token in JSON'),
  );
