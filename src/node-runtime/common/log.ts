import { format } from 'node:util';

/** How `JSON.parse` quotes the text around a fault. In a damaged file that may be part of a key. */
const QUOTED_SOURCE = /Unexpected token .+? is not valid JSON/gs;

/** A text from elsewhere, without the codes by which it could change what a terminal shows. */
export const printable = (text: string): string => text.replace(/(?![\t\n])\p{Cc}/gu, '\ufffd');

/** Writes to the error output, like `console.error`, what a failure says about itself. */
export const logFailure = (...parts: readonly unknown[]): void =>
  console.error(
    printable(
      parts
        .map((part) => format(part))
        .join(' ')
        .replace(QUOTED_SOURCE, 'Unexpected token in JSON'),
    ),
  );
