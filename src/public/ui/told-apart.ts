// Names for somebody who has to pick, share, approve or delete one of several things. Two that read the same lead to the
// wrong one.

import { oneLine } from '../common/text.js';
import { numbered } from './listed-members.js';

interface Identified {
  readonly id: string;
}

const looksOf = (name: string): string => oneLine(name).toLowerCase();

/** Adds something to the names that read the same. */
function addWhereAlike<Item extends Identified>(
  names: ReadonlyMap<string, string>,
  items: readonly Item[],
  add: (name: string, item: Item, alike: readonly Item[]) => string,
): ReadonlyMap<string, string> {
  const nameOf = ({ id }: Item): string => names.get(id) ?? '';
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const looks = looksOf(nameOf(item));
    const group = groups.get(looks);
    if (group) group.push(item);
    else groups.set(looks, [item]);
  }
  return new Map(
    [...groups.values()].flatMap((alike) =>
      alike.map((item) => {
        const name = nameOf(item);
        return [item.id, alike.length > 1 ? add(name, item, alike) : name] as const;
      }),
    ),
  );
}

/**
 * Makes the function that names each of the items. Where two names read the same, the details follow that differ, such as a
 * date, and a number where none does. So give what people know them by, the most telling first.
 */
export function toldApart<Item extends Identified>(
  items: readonly Item[],
  nameOf: (item: Item) => string,
  ...details: readonly ((item: Item) => string)[]
): (item: Identified) => string {
  let names: ReadonlyMap<string, string> = new Map(items.map((item) => [item.id, nameOf(item)]));
  for (const detailOf of details) {
    names = addWhereAlike(names, items, (name, item, alike) => {
      const detail = detailOf(item);
      const tells = detail !== '' && alike.some((other) => detailOf(other) !== detail);
      return tells ? `${name} · ${detail}` : name;
    });
  }
  // By their ids, since their places in a list change.
  names = addWhereAlike(names, items, (name, { id }, alike) => {
    const ids = alike.map((each) => each.id).sort();
    return numbered(name, ids.indexOf(id) + 1);
  });
  return ({ id }) => names.get(id) ?? '';
}

/** A question before something is done that can't be taken back, with the name of what it is done to. */
export const questionAbout = (question: string, name: string): string =>
  `${question}\n\n“${oneLine(name)}”`;
