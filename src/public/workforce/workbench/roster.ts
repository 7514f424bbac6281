// An organization's workforce records, and the node's grants to its employees.

import { fieldsOf, listOf } from '../../common/fields.js';
import { type Infer, is } from '../../common/shapes.js';
import { textOf } from '../../common/text.js';
import { itemsByType, type MaterializedRecord, type OperationLog } from '../../log/core.js';

export type Records = readonly MaterializedRecord[];

/** The live records of each kind, the last changed first. */
export interface Roster {
  readonly employees: Records;
  readonly knowledge: Records;
  readonly assignments: Records;
  readonly logs: Records;
  readonly training: Records;
}

export const workforceRecords = (ops: OperationLog | undefined): Roster => ({
  employees: itemsByType(ops, 'ai-employee'),
  knowledge: itemsByType(ops, 'ai-knowledge'),
  assignments: itemsByType(ops, 'ai-assignment'),
  logs: itemsByType(ops, 'ai-worklog'),
  training: itemsByType(ops, 'ai-training'),
});

export const withId = (records: Records, id: unknown): MaterializedRecord | undefined =>
  records.find((record) => record.id === id);

export const nameOf = (employee: MaterializedRecord | undefined): string =>
  textOf(employee?.values.name);

/** Empty for a worklog that answers a question. */
export const assignmentTitleOf = ({ values }: MaterializedRecord, assignments: Records): string =>
  textOf(withId(assignments, values.assignmentId)?.values.title);

export const isPending = ({ values }: MaterializedRecord): boolean =>
  values.reviewState === 'pending';

const Grant = is.object({
  id: is.text(),
  employeeId: is.text(),
  scopes: is.list(is.text()),
  expiresAt: is.number(),
  revokedAt: is.anything,
});
export type Grant = Infer<typeof Grant>;

/** Of the node's answer to GET `nodes`, the grants that hold now. */
export const activeGrants = (answer: unknown): readonly Grant[] =>
  listOf(fieldsOf(answer).grants)
    .filter(Grant)
    .filter(({ revokedAt, expiresAt }) => !revokedAt && expiresAt > Date.now());

export const isGranted = (grants: readonly Grant[], id: string, scope: string): boolean =>
  grants.some(({ employeeId, scopes }) => employeeId === id && scopes.includes(scope));
