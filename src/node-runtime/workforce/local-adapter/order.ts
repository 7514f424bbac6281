// What kind of work a request is. A question has an answer that stands in a source or does not; any
// other work is a draft, which may use words of its own.

import { TO_VESK } from '../../../public/voice/voice-terms.js';
import { withoutOrders } from '../orders-to-models.js';
import type { ReasoningRequest } from '../reasoning.js';
import { readRecord } from '../record-handoff.js';
import { readTaskText } from '../task-text.js';
import { GREETING } from './common-words.js';
import { asksForText } from './text-orders.js';

export interface Order {
  readonly kind: 'question' | 'text' | 'review' | 'continuation' | 'record';
  readonly task: string;
  /** What somebody else wrote and the task is about. */
  readonly material: string;
}

/**
 * "Hello Mara, who has the keys?" isn't about Mara, and "Good morning" isn't about a morning. But "Hi, the keys, who
 * has them?" is about the keys.
 */
const SALUTATION = new RegExp(`^${GREETING}(?:(?: \\p{L}+){0,2} ?[,!.\\n]\\s*(?=\\S))?`, 'iu');

export function readOrder({
  question,
  isAssigned,
  assignmentTitle,
}: Pick<ReasoningRequest, 'question' | 'isAssigned' | 'assignmentTitle'>): Order {
  const { form, assignment, draft } = readTaskText(question);
  const titled = (task: string): string => (assignmentTitle ? `${assignmentTitle}: ${task}` : task);
  if (form === 'review') return { kind: 'review', task: titled(assignment), material: draft };
  if (form === 'handoff') {
    const record = readRecord(draft);
    if (record === null) return { kind: 'continuation', task: titled(assignment), material: draft };
    // The manager's assignment repeats the record's title, in which an editor may have put orders
    // to the model.
    return { kind: 'record', task: withoutOrders(assignment), material: record };
  }
  const words = assignment.trim();
  const task = words.startsWith(TO_VESK) ? words.slice(TO_VESK.length) : words;
  const asked = task.replace(SALUTATION, '');
  const isText = (isAssigned === true && !/[?？؟]$/.test(asked)) || asksForText(asked);
  // In a text that is to be corrected, "Dear parents," belongs to it.
  return isText
    ? { kind: 'text', task: titled(task), material: '' }
    : { kind: 'question', task: asked, material: '' };
}
