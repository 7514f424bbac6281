// Names for somebody who has to pick, share, approve or delete one of several things. Two that read the same lead to the
// wrong one.

import { compareTexts, textOf } from '../common/text.js';
import { legible, numbered, readsAs } from './listed-members.js';

interface Identified {
  readonly id: string;
  readonly values?: { readonly createdAt?: unknown };
}

const ageOf = ({ id, values }: Identified): string => `${textOf(values?.createdAt)} ${id}`;

/** Adds something to the names that read the same. `add` gets all items of one name, which can be thousands. */
function addWhereAlike<Item extends Identified>(
  names: Map<string, string>,
  items: readonly Item[],
  add: (alike: readonly Item[]) => (item: Item) => string,
): void {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    // A capital "I" passes for a small "l".
    const looks = readsAs(names.get(item.id) ?? '').replaceAll('i', 'l');
    const group = groups.get(looks);
    if (group) group.push(item);
    else groups.set(looks, [item]);
  }
  for (const alike of groups.values()) {
    if (alike.length === 1) continue;
    const additionTo = add(alike);
    for (const item of alike) names.set(item.id, (names.get(item.id) ?? '') + additionTo(item));
  }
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
  const names = new Map(items.map((item) => [item.id, nameOf(item)]));
  for (const detailOf of details) {
    addWhereAlike(names, items, (alike) => {
      const found = new Map(alike.map((item) => [item.id, detailOf(item)]));
      const tells = new Set(found.values()).size > 1;
      return ({ id }) => (tells && found.get(id) ? ` · ${found.get(id)}` : '');
    });
  }
  addWhereAlike(names, items, (alike) => {
    // Their places in a list change. A new one comes last, so that the others keep their numbers.
    const places = new Map(
      alike
        .toSorted((a, b) => compareTexts(ageOf(a), ageOf(b)))
        .map(({ id }, index) => [id, index + 1]),
    );
    return ({ id }) => numbered('', places.get(id) ?? 0);
  });
  // Names also stand within questions, where one of several lines would pass for the program's own words.
  return ({ id }) => legible(names.get(id) ?? '');
}

/** A question before something is done that can't be taken back, with the name of what it is done to. */
export const questionAbout = (question: string, name: string): string =>
  `${question}\n\n“${legible(name)}”`;
