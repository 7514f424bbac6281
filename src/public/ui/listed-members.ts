// The members of an organization, as the node lists them, each with a name that is theirs alone.

import { type Fields, fieldsOf, listOf } from '../common/fields.js';
import { oneLine, textOf } from '../common/text.js';

/** Some of these count as letters or signs, such as the filler of Korean and the empty sign of Braille. */
const INVISIBLE = /[\p{Cf}\p{Default_Ignorable_Code_Point}]/gu;
const EMPTY_SIGN = '\u2800';

/** Equal for names that look alike: characters that nobody sees don't make another one. */
const looksOf = ({ displayName }: Fields): string =>
  oneLine(
    textOf(displayName).normalize('NFKC').replace(INVISIBLE, '').replaceAll(EMPTY_SIGN, ' '),
  ).toLowerCase();

const ordinal = (place: number): string => ['1st', '2nd', '3rd'][place - 1] ?? `${place}th`;

/**
 * Members of the same name are numbered in the order in which they have joined. Father and son may share
 * a name, and anybody can take a colleague's: a protected record must not go to the wrong one.
 */
export function listedMembers(answer: unknown): readonly Fields[] {
  const members = listOf(fieldsOf(answer).members).map(fieldsOf);
  const namesakes = new Map<string, Fields[]>();
  for (const member of members) {
    const looks = looksOf(member);
    namesakes.set(looks, [...(namesakes.get(looks) ?? []), member]);
  }
  return members.map((member) => {
    const group = namesakes.get(looksOf(member)) ?? [];
    if (group.length === 1) return member;
    const place = ordinal(group.indexOf(member) + 1);
    const displayName = `${textOf(member.displayName)} · ${place} of this name`;
    return Object.assign({}, member, { displayName });
  });
}
