import { format } from 'node:util';
import { fieldsOf } from '../../public/common/fields.js';
import { messageOf, textOf } from '../../public/common/text.js';
import { DAY_MS } from './time.js';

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

/** These concern the whole machine, whatever was being done. */
const MACHINE_FAULTS = new Set(['ENOSPC', 'EDQUOT', 'EROFS', 'EIO', 'EMFILE', 'ENFILE', 'ENOMEM']);
/** Ids and numbers differ each time, such as those in the name of a temporary file. */
const PASSING_PARTS = /[\da-f]{8}-[\da-f-]{27}|\d+/gi;
const MOST_CAUSES = 200;

/** Writes one line: what failed, and why. */
export type NoteFailure = (subject: string, error: unknown) => void;

/**
 * For what is tried again every few seconds: logs each cause once a day. A cause that nobody mends
 * would otherwise fill the disk, and may itself be that the disk is full.
 */
export function oncePerCause(
  log: (line: string) => void = logFailure,
  now = () => performance.now(),
): NoteFailure {
  const loggedAt = new Map<string, number>();
  return (subject, error) => {
    const { code, path } = fieldsOf(error);
    const message = messageOf(error);
    // The system's own errors name their file. What is wrong with a file's content doesn't.
    const reason = message.includes(textOf(path)) ? message : `${textOf(path)}: ${message}`;
    const cause = MACHINE_FAULTS.has(textOf(code))
      ? textOf(code)
      : subject + reason.replace(PASSING_PARTS, '#');
    for (const [known, at] of loggedAt) {
      if (now() - at >= DAY_MS) loggedAt.delete(known);
    }
    if (loggedAt.has(cause) || loggedAt.size >= MOST_CAUSES) return;
    loggedAt.set(cause, now());
    log(`${subject} ${reason}`);
  };
}
