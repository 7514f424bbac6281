// Which organizations a blueprint would create. The node reuses only those that the member has founded, so
// a linked group of the same name that somebody else owns gets a second one beside it.

import { isSameName, textOf } from '../../common/text.js';
import type { Blueprint } from './blueprint.js';
import type { LinkedOrganization } from './snapshot.js';

export interface Surroundings {
  /** The organizations that the member owns. Only who has founded one owns it. */
  readonly owned: readonly LinkedOrganization[];
  /** Those below the open organization. */
  readonly linked: readonly LinkedOrganization[];
}

const quoted = (names: readonly string[]): string => names.map((name) => `“${name}”`).join(', ');

/** Tells in words what applying a blueprint would create. */
export function foresee(
  { nodes }: Pick<Blueprint, 'nodes'>,
  { owned, linked }: Surroundings,
): string {
  const countOf = (some: readonly LinkedOrganization[], name: string): number =>
    some.filter((each) => isSameName(each.name, name)).length;
  const names = nodes
    .map(({ name }) => textOf(name).trim())
    .filter((name, index, all) => all.findIndex((each) => isSameName(each, name)) === index);
  const created = names.filter((name) => countOf(owned, name) === 0);
  const doubled = created.filter((name) => countOf(linked, name) > 0);
  const ambiguous = names.filter((name) => countOf(owned, name) > 1);
  return [
    created.length > 0 ? `New: ${quoted(created)}.` : 'No organization will be new.',
    doubled.length > 0 &&
      `Somebody else owns the linked ${quoted(doubled)}, so there will be a second one of that name.`,
    ambiguous.length > 0 &&
      `You own more than one ${quoted(ambiguous)}, so the node will refuse this tree.`,
  ]
    .filter(Boolean)
    .join(' ');
}
