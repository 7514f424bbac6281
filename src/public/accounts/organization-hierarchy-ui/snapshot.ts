// What the node tells of the organizations around the open one, as typed values.

import { fieldsOf, listOf } from '../../common/fields.js';
import { isUuid } from '../../common/identifiers.js';
import { textOf } from '../../common/text.js';

export interface LinkedOrganization {
  readonly id: string;
  readonly name: string;
}

const managerIdOf = (organization: unknown): string =>
  textOf(fieldsOf(fieldsOf(organization).veskManager).id);

/** The entries of a list that carry an id; whatever else stands there cannot be acted on. */
const withIds = (list: unknown) =>
  listOf(list).flatMap((entry) => {
    const fields = fieldsOf(entry);
    return isUuid(fields.id) ? [{ id: fields.id, fields }] : [];
  });

export function readSnapshot(answer: unknown) {
  const { organization, parent, children, childrenAreComplete, pendingLinks, handoffs, exchanges } =
    fieldsOf(answer);
  const named = new Map(withIds(exchanges).map(({ id, fields }) => [id, fields]));
  /** The names of both organizations and of who asked. Those of deleted ones are empty. */
  const exchange = (id: string, { createdAt }: Readonly<Record<string, unknown>>) => {
    const { from, to, by } = named.get(id) ?? {};
    return { from: textOf(from), to: textOf(to), by: textOf(by), createdAt: textOf(createdAt) };
  };
  if (!isUuid(fieldsOf(organization).id)) throw new Error('The node’s answer could not be read');
  return {
    managerId: managerIdOf(organization),
    parent:
      withIds([parent]).map(({ id, fields }) => ({ id, name: textOf(fields.name) }))[0] ?? null,
    /** Everything below the open organization, level by level. */
    children: withIds(children).map(({ id, fields }) => ({
      id,
      name: textOf(fields.name),
      /** 1 for a direct child. */
      depth: Number(fields.depth) || 1,
      managerId: managerIdOf(fields),
      parentOrganizationId: textOf(fields.parentOrganizationId),
    })),
    /** False when the tree is deeper than the node shows it and lets it grow. */
    childrenAreComplete: childrenAreComplete !== false,
    pendingLinks: withIds(pendingLinks).map(({ id, fields }) => ({
      id,
      exchange: exchange(id, fields),
      parentOrganizationId: textOf(fields.parentOrganizationId),
      childOrganizationId: textOf(fields.childOrganizationId),
    })),
    handoffs: withIds(handoffs).map(({ id, fields }) => ({
      id,
      exchange: exchange(id, fields),
      kind: textOf(fields.kind),
      title: textOf(fields.title),
      summary: textOf(fields.summary),
      state: textOf(fields.state),
      toOrganizationId: textOf(fields.toOrganizationId),
    })),
  };
}

export type HierarchySnapshot = ReturnType<typeof readSnapshot>;
export type Descendant = HierarchySnapshot['children'][number];
export type PendingLink = HierarchySnapshot['pendingLinks'][number];
/** What one organization hands to another. */
export type Handoff = HierarchySnapshot['handoffs'][number];
export type Exchange = Handoff['exchange'];
