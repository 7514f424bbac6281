// What a lesson may say, and how well it fits a question.

import { is } from '../../../../public/common/shapes.js';
import { CONTROL_CHARACTER } from '../../../../public/common/text.js';
import { stemsOf } from '../../../workforce/local-adapter/terms.js';
import { EMAIL_ADDRESS } from '../../manager/organization-work-context.js';

const REFUSED_WORD =
  /\b(?:password|api key|access token|secret|credit card|social insurance|SIN number|patient|medical record|diagnosis|payroll|private salary|bank account|passport|child.s private|youth personal|confidential|classified)\b/i;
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
