// The organization's members, as chats and meetings name them.

import { isUuid } from '../common/identifiers.js';
import { textOf } from '../common/text.js';
import { listedMembers } from '../ui/listed-members.js';

export interface Member {
  readonly id: string;
  readonly displayName: string;
  /** Their position, or else their role. */
  readonly position: string;
}

export const membersOf = (answer: unknown): readonly Member[] =>
  listedMembers(answer).flatMap(({ id, displayName, preferredName, positionTitle, role }) => {
    if (!isUuid(id)) return [];
    return {
      id,
      displayName: textOf(displayName) || textOf(preferredName) || 'Member',
      position: textOf(positionTitle) || textOf(role),
    };
  });

export const initialsOf = (name: string): string =>
  (name.match(/(?<=^|\s)[\p{L}\p{N}]/gu) ?? []).slice(0, 2).join('').toUpperCase();
