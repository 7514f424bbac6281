// Whose work a worklog holds, and on what, as cards and lists name it. The receipt and the signed text
// come first: an editor can rename the employee and the assignment afterwards, and those names then
// don't count.

import { fieldsOf } from '../common/fields.js';
import { textOf } from '../common/text.js';
import type { StandingOf } from '../log/authorship.js';
import {
  type EntityType,
  getRecord,
  type MaterializedRecord,
  type OperationLog,
} from '../log/core.js';
import { isGenuineWork, vouchedText } from './vouched.js';
import { orderedWork, readWork } from './work-text.js';

interface Log {
  readonly ops: OperationLog;
  readonly standing: StandingOf;
}

/** Each is empty when nobody in charge answers for it. */
export interface Credit {
  readonly employee: string;
  readonly subject: string;
}

/** Some of the node's own checks are stored under the id of their role, such as "project-manager". */
const titled = (name: string): string =>
  /^[a-z]+(?:-[a-z]+)*$/.test(name)
    ? name.charAt(0).toUpperCase() + name.slice(1).replaceAll('-', ' ')
    : name;

export function creditOf({ ops, standing }: Log, { values }: MaterializedRecord): Credit {
  /** A record's field as somebody in charge wrote it. */
  function vouched(type: EntityType, id: unknown, field: string): string {
    const record = getRecord(ops, type, textOf(id));
    return record ? vouchedText(standing, record, field) : '';
  }
  const { nodeReceipt, employeeId, employeeName, assignmentId, response } = values;
  const maker = fieldsOf(nodeReceipt).employeeId ?? employeeId;
  return {
    employee: vouched('ai-employee', maker, 'name') || titled(textOf(employeeName)),
    subject:
      readWork(response).title ||
      orderedWork(vouched('ai-assignment', assignmentId, 'title')).subject,
  };
}

/**
 * Introduces an AI draft among the notes as its receipt is. It is empty for a note that holds other
 * words than the receipt, since nobody answers for those.
 */
export function draftCredit(log: Log, { values }: MaterializedRecord): string {
  const receipt = getRecord(log.ops, 'ai-worklog', textOf(values.sourceWorklogId));
  if (!receipt || receipt.values.response !== values.body) return '';
  if (!isGenuineWork(log.standing, receipt)) return '';
  const { employee, subject } = creditOf(log, receipt);
  return employee && subject && `${employee} · ${subject}`;
}
