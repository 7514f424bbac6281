import type { GuardAnswer } from '../workforce/features.js';
import { guardScoutsAnswer } from './scouts/scouts-safety-guard.js';
import { guardFernwickAnswer } from './soap/fernwick-safety-guard.js';

/** Passes an answer through the guards of the scout group and of the soap client. */
export const guardAnswer: GuardAnswer = (request, answer, { scoutGroup, soapClient }) =>
  guardFernwickAnswer(request, guardScoutsAnswer(request, answer, scoutGroup), soapClient);
