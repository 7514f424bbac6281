import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readMembers } from '../../public/accounts/account-ui/answers.js';
import { membersOf } from '../../public/messenger/members.js';
import { distinctName } from '../../public/ui/listed-members.js';

test('members of the same name can be told apart wherever they are chosen', () => {
  const names = [
    'John Smith',
    'Mara Lind',
    'john smith',
    'Mara\u200b Lind',
    'Ann Lee',
    'John Smith',
    `Mara\u2800Lind${'\u3164'.repeat(40)}`,
    // Cyrillic letters, a capital I for the l, and letters that are shown in the opposite order.
    '\u0410nn L\u0435\u0435',
    'Bill IVES',
    'BiIl Ives',
    '\u202eeeL nnA\u202c',
    'Robin',
    'Robin · 1st of this name to join',
    'Lisa McIntyre',
    'lisa mcintyre',
    'Ruth Hill',
    'Rut\u04bb Hi\u04cf\u04cf',
    'Ruth Hi\u0406\u0406',
  ];
  const members = names.map((displayName, place) => ({
    id: `00000000-0000-4000-8000-0000000000${10 + place}`,
    role: 'editor',
    displayName,
  }));
  const shown = [
    'John Smith · 1st of this name to join',
    'Mara Lind · 1st of this name to join',
    'john smith · 2nd of this name to join',
    'Mara\u200b Lind · 2nd of this name to join',
    'Ann Lee · 1st of this name to join',
    'John Smith · 3rd of this name to join',
    'Mara Lind · 3rd of this name to join',
    '\u0410nn L\u0435\u0435 · 2nd of this name to join',
    'Bill IVES · 1st of this name to join',
    'BiIl Ives · 2nd of this name to join',
    'eeL nnA',
    'Robin · 1st of this name to join',
    'Robin · 1st of this name to join · 2nd of this name to join',
    'Lisa McIntyre · 1st of this name to join',
    'lisa mcintyre · 2nd of this name to join',
    'Ruth Hill · 1st of this name to join',
    'Rut\u04bb Hi\u04cf\u04cf · 2nd of this name to join',
    'Ruth Hi\u0406\u0406 · 3rd of this name to join',
  ];
  for (const read of [readMembers, membersOf]) {
    assert.deepEqual(
      read({ members }).map(({ displayName }) => displayName),
      shown,
    );
  }
});

test('a new organization changes no number by which others of its name are known', () => {
  const founded = [
    { id: 'c', name: 'Miller' },
    { id: 'd', name: 'Choir' },
    // Somebody who has left the family may have founded it, and looks alike on purpose.
    { id: 'b', name: 'Miller\u200b' },
    { id: 'a', name: 'Miller' },
  ];
  const namesOf = (organizations: typeof founded) =>
    organizations.map((each) => distinctName(each, organizations));
  const names = [
    'Miller · 1st of this name',
    'Choir',
    'Miller\u200b · 2nd of this name',
    'Miller · 3rd of this name',
  ];
  assert.deepEqual(namesOf(founded), names);
  assert.deepEqual(namesOf(founded.slice(0, 3)), names.slice(0, 3));
});
