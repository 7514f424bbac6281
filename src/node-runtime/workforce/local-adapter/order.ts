// What kind of work a request is. A question has an answer that stands in a source or does not; any
// other work is a draft, which may use words of its own.

import { withoutOrders } from '../orders-to-models.js';
import type { ReasoningRequest } from '../reasoning.js';
import { readRecord } from '../record-handoff.js';
import { readTaskText } from '../task-text.js';
import { withoutDraftNote } from './draft-note.js';

export interface Order {
  readonly kind: 'question' | 'text' | 'review' | 'continuation' | 'record';
  readonly task: string;
  /** What somebody else wrote and the task is about. */
  readonly material: string;
}

/** "Write …", "Could you please draft …", "I need a poster …" */
export const ASKS_FOR_TEXT =
  /^(?:(?:hello|hi|hey|vesk|please|now|can|could|would|will|you|i|we|need|want|like|to|me|us|help)\b[\s,]*)*(?:(?:re)?write|draft|prepare|compose|create|make|design|plan|outline|summari[sz]e|translate|re(?:phrase|word)|proofread|correct|improve|propose|suggest|develop|produce|compile|turn|an? (?:\w+ )?(?:text|letter|e-?mail|message|poster|sign|notice|flyer|checklist|plan|agenda|invitation|speech|post|summary|report)|écri(?:s|vez)|rédige[rz]?|prépare[rz]?|résume[rz]?|tradui(?:s|sez))\b/i;

/** "Write a reply to Ana, who asks: may I bring my dog?" Only what is quoted in it is a question. */
const ORDERS_TEXT =
  /^(?:(?:hello|hi|hey|vesk|please)\b[\s,]*)*(?:(?:re)?write|draft|prepare|compose|summari[sz]e|translate|re(?:phrase|word)|proofread) /i;

/** "Can we make a return?" is a question, and "Can you make a poster?" is a request for a text. */
const isQuestion = (task: string): boolean =>
  /[?？؟]$/.test(task) &&
  !ORDERS_TEXT.test(task) &&
  !/\b(?:can|could|would|will) you\b/i.test(task);

export function readOrder({
  question,
  isAssigned,
  assignmentTitle,
}: Pick<ReasoningRequest, 'question' | 'isAssigned' | 'assignmentTitle'>): Order {
  const { form, assignment, draft: given } = readTaskText(question);
  const titled = (task: string): string => (assignmentTitle ? `${assignmentTitle}: ${task}` : task);
  const draft = withoutDraftNote(given);
  if (form === 'review') return { kind: 'review', task: titled(assignment), material: draft };
  if (form === 'handoff') {
    const record = readRecord(draft);
    if (record === null) return { kind: 'continuation', task: titled(assignment), material: draft };
    // The manager's assignment repeats the record's title, in which an editor may have put orders
    // to the model.
    return { kind: 'record', task: withoutOrders(assignment), material: record };
  }
  const task = assignment.trim();
  const isText = !isQuestion(task) && (isAssigned === true || ASKS_FOR_TEXT.test(task));
  return isText
    ? { kind: 'text', task: titled(task), material: '' }
    : { kind: 'question', task, material: '' };
}
