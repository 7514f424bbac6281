// Which organizations a blueprint would create. The node reuses those that the member has founded.

import { isSameName, textOf } from '../../common/text.js';
import type { Blueprint } from './blueprint.js';
import type { LinkedOrganization } from './snapshot.js';

/** Tells in words what applying a blueprint would create for somebody who owns these organizations. */
export function foresee(
  { nodes }: Pick<Blueprint, 'nodes'>,
  owned: readonly LinkedOrganization[],
): string {
  const created = nodes
    .map(({ name }) => textOf(name).trim())
    .filter((name, index, all) => all.findIndex((each) => isSameName(each, name)) === index)
    .filter((name) => !owned.some((each) => isSameName(each.name, name)));
  return created.length > 0
    ? `New: ${created.map((name) => `“${name}”`).join(', ')}.`
    : 'No organization will be new.';
}
