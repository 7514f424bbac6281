// What a lesson may say, and how well it fits a question.

import { is } from '../../../../public/common/shapes.js';
import { CONTROL_CHARACTER } from '../../../../public/common/text.js';
import { stemsOf } from '../../../workforce/local-adapter/terms.js';

/** Neither pattern uses `\b`, to which the underscore of _emphasis_ is a letter. */
const EMAIL_ADDRESS = /[a-z0-9._%+-]@[a-z0-9.-]+\.[a-z]{2}/i;
const REFUSED_WORD =
  /(?<![a-z0-9])(?:password|api key|access token|secret|credit card|social insurance|SIN number|patient|medical record|diagnosis|payroll|private salary|bank account|passport|child.s private|youth personal|confidential|classified)(?![a-z0-9])/i;
/** Words of nearly every question, which say nothing about a lesson. */
const COMMON = stemsOf('need work employee');

const isHarmless = (value: unknown, max: number): value is string =>
  is.text({ max })(value) && !REFUSED_WORD.test(value) && !EMAIL_ADDRESS.test(value);

export const isLesson = (value: unknown): value is string =>
  isHarmless(value, 1400) && value.trim().length >= 30 && !CONTROL_CHARACTER.test(value);

export const isSourceReference = (value: unknown): value is string => isHarmless(value, 350);

/** Scores lessons by how many of the question's words they have, in whatever language. */
export function relevanceTo(question: string): (lesson: string) => number {
  const asked = [...stemsOf(question)].filter((stem) => !COMMON.has(stem));
  return (lesson) => {
    const stems = stemsOf(lesson);
    return asked.filter((stem) => stems.has(stem)).length;
  };
}
