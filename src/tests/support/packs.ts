// What the packs expect to find: the maker's own records, its corpus, and the soap client's digests.

import { randomUUID } from 'node:crypto';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import type { Fields } from '../../public/common/fields.js';
import { type EntityType, itemsByType, type WorkspaceOperation } from '../../public/log/core.js';
import { KRT_EMPLOYEE_PLAYBOOKS } from '../../public/packs/maker/krt-employee-playbooks.js';
import { MANUALS } from '../../public/packs/soap/fernwick-workforce-onboarding/manuals.js';
import type { Change } from '../../public/ui/page.js';

type PackRecord = readonly [type: EntityType, id: string, patch: Fields];

export const MARKERS = {
  VESK: { managementRole: 'universal-ai-manager', templateId: 'universal-ai-manager' },
  Orvan: { templateId: 'software-engineer' },
  KELVO: {
    templateId: 'software-engineer',
    krtSeedKey: 'krt-role-kelvo',
    role: 'Wovent Systems Integrity Analyst',
  },
};

export const KELVO_ASSIGNMENT = {
  title: 'Integrity scan',
  portfolioKey: 'wovent',
  krtAssignmentKey: 'wovent:kelvo',
  description: 'Scan this installation and report what you find.',
};

export const MANUAL_DIGESTS = Object.fromEntries(
  Object.values(MANUALS).map((manual) => [manual, sha256Hex(manual)]),
);

/** The maker's eleven projects and 53 employees. */
export function makerRecords(project: Fields = {}): PackRecord[] {
  const playbooks = [...KRT_EMPLOYEE_PLAYBOOKS.values()];
  const markers: Readonly<Record<string, Fields>> = MARKERS;
  return [
    ...[...new Set(playbooks.map((playbook) => playbook.project))].map(
      (portfolioKey): PackRecord => [
        'project',
        randomUUID(),
        { title: portfolioKey.toUpperCase(), portfolioKey, ...project },
      ],
    ),
    ...Array.from(playbooks, ({ name }): PackRecord => {
      return ['ai-employee', randomUUID(), { name, role: 'Specialist', ...markers[name] }];
    }),
  ];
}

/** A workspace in memory, to which a test applies changes. */
export function packWorkspace(kind: string, records: readonly PackRecord[] = []) {
  const workspace = { id: randomUUID(), name: 'Firm', kind, ops: [] as WorkspaceOperation[] };
  function apply(...changes: readonly Change[]): void {
    const clock = workspace.ops.length + 1;
    const operations = Array.from(changes, (change) => ({
      opId: randomUUID(),
      actor: 'a',
      clock,
      ...change,
    }));
    workspace.ops = [...workspace.ops, ...(operations as WorkspaceOperation[])];
  }
  const named = (name: string) => {
    const employee = itemsByType(workspace.ops, 'ai-employee').find(
      ({ values }) => values.name === name,
    );
    if (!employee) throw new Error(`Nobody is named ${name}`);
    return employee;
  };
  apply(...records.map(([entityType, entityId, patch]) => ({ entityType, entityId, patch })));
  return { workspace, apply, named };
}

export const corpusLine = (organizationId: string, title: string, content: string, fields = {}) =>
  JSON.stringify({
    schema: 'wovent.krt.owner-reference.v1',
    organizationId,
    scope: 'Wovent:Stavenor:VESK-only',
    reviewState: 'owner-authorized-reference',
    documentStatus: 'source-reference-not-legally-verified',
    title,
    content,
    contentSha256: sha256Hex(content),
    source: `${title}.md`,
    sourceSha256: sha256Hex(title),
    ...fields,
  });
