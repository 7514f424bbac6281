// What the node tells of the organizations around the open one, as typed values.

import { type Fields, fieldsOf, listOf } from '../../common/fields.js';
import { isUuid } from '../../common/identifiers.js';
import { textOf } from '../../common/text.js';
import { distinctName } from '../../ui/listed-members.js';
import { toldApart } from '../../ui/told-apart.js';

export interface LinkedOrganization {
  readonly id: string;
  readonly name: string;
}

export const short = (id: string): string => id.slice(0, 8);

const managerIdOf = (organization: unknown): string =>
  textOf(fieldsOf(fieldsOf(organization).veskManager).id);

interface Entry {
  readonly id: string;
  readonly fields: Fields;
}

/** The entries of a list that carry an id; whatever else stands there cannot be acted on. */
const withIds = (list: unknown): readonly Entry[] =>
  listOf(list).flatMap((entry) => {
    const fields = fieldsOf(entry);
    return isUuid(fields.id) ? [{ id: fields.id, fields }] : [];
  });

const linked = (id: unknown, name: unknown): LinkedOrganization => ({
  id: textOf(id),
  name: textOf(name),
});

/**
 * Makes the function that names each organization. Of those with the same name, the member's own have the numbers by which
 * the switcher tells them apart, and others show how their id begins.
 */
function tellApart(
  organizations: readonly LinkedOrganization[],
  memberships: readonly LinkedOrganization[],
) {
  const all = new Map([...organizations, ...memberships].map((each) => [each.id, each]));
  return toldApart(
    // A deleted one has no name.
    [...all.values()].filter(({ name }) => name !== ''),
    (each) => distinctName(each, memberships),
    ({ id }) => `ID ${short(id)}`,
  );
}

export function readSnapshot(answer: unknown, memberships: readonly LinkedOrganization[]) {
  const { organization, parent, children, childrenAreComplete, ...between } = fieldsOf(answer);
  if (!isUuid(fieldsOf(organization).id)) throw new Error('The node’s answer could not be read');
  const named = new Map(withIds(between.exchanges).map(({ id, fields }) => [id, fields]));
  const [pendingLinks, handoffs] = [withIds(between.pendingLinks), withIds(between.handoffs)];
  const sidesOf = ({ id, fields }: Entry) => ({
    from: linked(fields.fromOrganizationId ?? fields.childOrganizationId, named.get(id)?.from),
    to: linked(fields.toOrganizationId ?? fields.parentOrganizationId, named.get(id)?.to),
  });
  const nameOf = tellApart(
    [
      ...withIds([parent, ...listOf(children)]).map(({ id, fields }) => linked(id, fields.name)),
      ...[...pendingLinks, ...handoffs].map(sidesOf).flatMap(({ from, to }) => [from, to]),
    ],
    memberships,
  );
  /** The names of both organizations and of who asked. Those of deleted ones are empty. */
  const exchange = (entry: Entry) => {
    const { from, to } = sidesOf(entry);
    return {
      from: nameOf(from),
      to: nameOf(to),
      by: textOf(named.get(entry.id)?.by),
      createdAt: textOf(entry.fields.createdAt),
    };
  };
  return {
    nameOf,
    managerId: managerIdOf(organization),
    parent: withIds([parent]).map(({ id }) => ({ id, name: nameOf({ id }) }))[0] ?? null,
    /** Everything below the open organization, level by level. */
    children: withIds(children).map(({ id, fields }) => ({
      id,
      name: nameOf({ id }),
      /** 1 for a direct child. */
      depth: Number(fields.depth) || 1,
      managerId: managerIdOf(fields),
      parentOrganizationId: textOf(fields.parentOrganizationId),
    })),
    /** False when the tree is deeper than the node shows it and lets it grow. */
    childrenAreComplete: childrenAreComplete !== false,
    pendingLinks: pendingLinks.map((entry) => ({
      id: entry.id,
      exchange: exchange(entry),
      parentOrganizationId: textOf(entry.fields.parentOrganizationId),
      childOrganizationId: textOf(entry.fields.childOrganizationId),
    })),
    handoffs: handoffs.map((entry) => ({
      id: entry.id,
      exchange: exchange(entry),
      kind: textOf(entry.fields.kind),
      title: textOf(entry.fields.title),
      summary: textOf(entry.fields.summary),
      state: textOf(entry.fields.state),
      toOrganizationId: textOf(entry.fields.toOrganizationId),
    })),
  };
}

export type HierarchySnapshot = ReturnType<typeof readSnapshot>;
export type Descendant = HierarchySnapshot['children'][number];
export type PendingLink = HierarchySnapshot['pendingLinks'][number];
/** What one organization hands to another. */
export type Handoff = HierarchySnapshot['handoffs'][number];
export type Exchange = Handoff['exchange'];
