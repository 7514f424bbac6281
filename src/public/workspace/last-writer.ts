// Who saved a field last, in words for the members.

import { readMembers } from '../accounts/account-ui/answers.js';
import { NODE } from '../log/authorship.js';
import { type EntityType, historyOf } from '../log/core.js';
import type { AccountApi, LocalWorkspace } from '../ui/page.js';

const UNKNOWN = 'it is saved now';

/** For instance "Mara Lind saved it"; "it is saved now" where nobody can say who did. */
export function describeLastWriter(
  account: AccountApi,
  { id: organizationId, ops, writerOf }: LocalWorkspace,
  { type, id, field }: { readonly type: EntityType; readonly id: string; readonly field: string },
): Promise<string> {
  const last = historyOf(ops)(type, id).findLast(({ patch = {} }) => Object.hasOwn(patch, field));
  const userId = last ? writerOf(last.opId) : '';
  if (userId === '') return Promise.resolve(UNKNOWN);
  return userId === account.user?.id
    ? Promise.resolve('you saved it elsewhere')
    : describeWriter(account, organizationId, userId);
}

/** For instance "Mara Lind saved it", by the writer's user id. */
export async function describeWriter(
  account: AccountApi,
  organizationId: string,
  userId: string,
): Promise<string> {
  if (userId === '') return 'somebody saved it';
  if (userId === NODE) return 'Wovent saved it';
  if (userId === account.user?.id) return 'you saved it';
  try {
    const members = readMembers(await account.request(`/api/orgs/${organizationId}/members`));
    const name = members.find((member) => member.id === userId)?.displayName;
    return name ? `${name} saved it` : 'a former member saved it';
  } catch {
    return 'somebody saved it';
  }
}
