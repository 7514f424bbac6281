import { fieldsOf } from '../../public/common/fields.js';
import { textOf } from '../../public/common/text.js';
import { endedEarly } from '../workforce/cut-marks.js';
import { type GuardAnswer, isFixedText } from '../workforce/features.js';
import { subjectMatter } from '../workforce/task-text.js';
import { guardScoutsAnswer } from './scouts/scouts-safety-guard.js';
import { guardFernwickAnswer } from './soap/fernwick-safety-guard.js';

/** The scout group's guard shortens a long answer, which must not pass for a whole one. */
function withCutMarked<Answer>(said: Answer, guarded: Answer): Answer {
  const [whole, kept] = [said, guarded].map((each) => textOf(fieldsOf(each).answer));
  if (!whole || !kept || kept.endsWith(whole) || isFixedText(guarded)) return guarded;
  return { ...guarded, answer: endedEarly(kept) };
}

/** Passes an answer through the guards of the scout group and of the soap client. */
export const guardAnswer: GuardAnswer = (request, answer, { scoutGroup, soapClient }) => {
  const { assignmentTitle = '', question } = request;
  // An assignment may name its subject in its title alone. And every review is introduced as one of
  // "quality", which is a subject that the soap client withholds.
  const asked = { ...request, question: `${assignmentTitle}\n${subjectMatter(question)}`.trim() };
  const forScouts = withCutMarked(answer, guardScoutsAnswer(asked, answer, scoutGroup));
  return guardFernwickAnswer(asked, forScouts, soapClient);
};
