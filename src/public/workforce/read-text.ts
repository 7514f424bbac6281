// The node runs this module too.

// How much of what people write an AI employee gets to read. The node cuts it, and the pages say so
// where it is written.

export const LONGEST_TASK = 1800;
/** How much of a task is read when a colleague's draft comes with it. */
export const LONGEST_TASK_WITH_DRAFT = { review: 480, handoff: 650 } as const;
export const LONGEST_ROLE_TEXT = 480;
export const LONGEST_LESSON_TEXT = 1000;

const CREDENTIAL_FORMS = [
  /-----BEGIN (?:RSA |OPENSSH |EC )?PRIVATE KEY-----/i,
  /(?:^|[\s,;])password\s*[:=]/i,
  /(?:client_secret|api[_-]?key|social insurance number)\s*[:=]/i,
];

/** Such a text is never given to an employee, also when somebody has approved it. */
export const looksLikeCredential = (text: string): boolean =>
  CREDENTIAL_FORMS.some((form) => form.test(text));

export const CREDENTIAL_WARNING =
  'No employee will get to read this, since it looks as if it held a password, a key or a social insurance number. Leave that out, or write it without the “:” or “=”.';

/** What shows as nothing: white space, control characters, and a few letters and signs. */
const UNSEEN = /[\s\p{C}\u115F\u1160\u3164\uFFA0\u2800]/gu;
const isEmpty = (line: string | undefined): boolean => line?.replace(UNSEEN, '') === '';

/**
 * A text for whoever decides on it, with no more than one empty line in a row. It stands in a box of a
 * fixed height, and an editor could hide its end behind hundreds of them.
 */
export const withoutGaps = (text: string): string =>
  text
    .split(/\r\n|[\n\v\f\r\u0085\u2028\u2029]/)
    .filter((line, place, lines) => !isEmpty(line) || !isEmpty(lines[place - 1] ?? ''))
    .join('\n');

/** People who ask a machine expect to be alone with it. */
export const ALL_CAN_READ = 'All members can read this and the answers.';

export const ONLY_START_OF_ROLE = `The employee reads the first ${LONGEST_ROLE_TEXT} characters of its instructions. Teach it the rest in lessons.`;
export const ONLY_START_OF_LESSON = `The employee reads the first ${LONGEST_LESSON_TEXT.toLocaleString('en')} characters. Write the rest into another lesson.`;
