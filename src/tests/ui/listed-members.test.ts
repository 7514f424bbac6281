import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readMembers } from '../../public/accounts/account-ui/answers.js';
import { membersOf } from '../../public/messenger/members.js';

test('members of the same name can be told apart wherever they are chosen', () => {
  const names = [
    'John Smith',
    'Mara Lind',
    'john smith',
    'Mara\u200b Lind',
    'Ann Lee',
    'John Smith',
    'Mara\u2800Lind\u3164',
  ];
  const members = names.map((displayName, place) => ({
    id: `00000000-0000-4000-8000-00000000000${place}`,
    role: 'editor',
    displayName,
  }));
  const shown = [
    'John Smith · 1st of this name',
    'Mara Lind · 1st of this name',
    'john smith · 2nd of this name',
    'Mara\u200b Lind · 2nd of this name',
    'Ann Lee',
    'John Smith · 3rd of this name',
    'Mara\u2800Lind\u3164 · 3rd of this name',
  ];
  for (const read of [readMembers, membersOf]) {
    assert.deepEqual(
      read({ members }).map(({ displayName }) => displayName),
      shown,
    );
  }
});
