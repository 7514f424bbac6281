// What a lesson may say, and how well it fits a question.

import { is } from '../../../../public/common/shapes.js';
import { CONTROL_CHARACTER } from '../../../../public/common/text.js';
import { EMAIL_ADDRESS } from '../../manager/organization-work-context.js';

const REFUSED_WORD =
  /\b(?:password|api key|access token|secret|credit card|social insurance|SIN number|patient|medical record|diagnosis|payroll|private salary|bank account|passport|child.s private|youth personal|confidential|classified)\b/i;
const STOP_WORDS = new Set('this that with from have into need work employee'.split(' '));

const isHarmless = (value: unknown, max: number): value is string =>
  is.text({ max })(value) && !REFUSED_WORD.test(value) && !EMAIL_ADDRESS.test(value);

export const isLesson = (value: unknown): value is string =>
  isHarmless(value, 1400) && value.trim().length >= 30 && !CONTROL_CHARACTER.test(value);

export const isSourceReference = (value: unknown): value is string => isHarmless(value, 350);

/** Scores lessons by how many of the question's first words they contain. */
export function relevanceTo(question: string): (lesson: string) => number {
  const runs = question.toLowerCase().match(/[a-z]{4,}/g) ?? [];
  const words = [...new Set(runs.filter((run) => !STOP_WORDS.has(run)).slice(0, 32))];
  return (lesson) => {
    const text = lesson.toLowerCase();
    return words.filter((word) => text.includes(word)).length;
  };
}
