// The organization's members, as chats and meetings name them.

import { fieldsOf, listOf } from '../common/fields.js';
import { isUuid } from '../common/identifiers.js';
import { textOf } from '../common/text.js';

export interface Member {
  readonly id: string;
  readonly displayName: string;
  /** Their position, or else their role. */
  readonly position: string;
}

export const membersOf = (answer: unknown): readonly Member[] =>
  listOf(fieldsOf(answer).members).flatMap((member) => {
    const { id, displayName, preferredName, positionTitle, role } = fieldsOf(member);
    if (!isUuid(id)) return [];
    return {
      id,
      displayName: textOf(displayName) || textOf(preferredName) || 'Member',
      position: textOf(positionTitle) || textOf(role),
    };
  });

export const initialsOf = (name: string): string =>
  (name.match(/(?<=^|\s)[\p{L}\p{N}]/gu) ?? []).slice(0, 2).join('').toUpperCase();
