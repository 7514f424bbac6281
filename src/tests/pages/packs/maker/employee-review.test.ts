import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newOperation, type WorkspaceOperation } from '../../../../public/log/core.js';
import { reviewOf } from '../../../../public/packs/maker/krt-workforce-hooks/employee-review.js';
import { roleSourceKey } from '../../../../public/packs/maker/pack-ids.js';
import { EVERYBODYS_PROVENANCE } from '../../../../public/workforce/vouched.js';
import { workforceRecords } from '../../../../public/workforce/workbench/roster.js';
import { nodesOwn } from '../../../support/authorship.js';

test('a source for every employee is not approved in the review of a single one', () => {
  const ops: WorkspaceOperation[] = [];
  const write = (
    entityType: 'ai-employee' | 'ai-knowledge',
    entityId: string,
    patch: Readonly<Record<string, unknown>>,
  ) => ops.push(newOperation({ actor: 'page', log: ops, entityType, entityId, patch }));
  const source = {
    employeeId: 'yara',
    reviewState: 'pending',
    krtTrainingKnowledgeKey: roleSourceKey('yara'),
  };
  write('ai-employee', 'yara', { name: 'Yara' });
  write('ai-knowledge', 'own', source);
  write('ai-knowledge', 'shared', { ...source, provenance: EVERYBODYS_PROVENANCE });
  const { pending } = reviewOf(workforceRecords(nodesOwn(ops)), 'Yara');
  assert.deepEqual(
    pending.map(({ id }) => id),
    ['own'],
  );
});
