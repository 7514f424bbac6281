// Whose a text is, in words for the members.

import { readMembers } from '../accounts/account-ui/answers.js';
import { textOf } from '../common/text.js';
import { NODE } from '../log/authorship.js';
import { type EntityType, historyOf } from '../log/core.js';
import { MERGE_ACTOR } from '../log/versions/ancestry.js';
import { mayReachNode } from '../ui/node-calls.js';
import type { AccountApi, LocalWorkspace } from '../ui/page.js';
import { pause } from '../ui/pause.js';
import { writerIn } from './versions.js';

/** The member's own text, such as one from another device. */
export const SAVED_EARLIER = 'what you saved earlier';
const UNKNOWN = 'somebody else’s text';
/** The question itself is worth more than the name in it. */
const LONGEST_WAIT_MS = 1000;

type Asking = Pick<AccountApi, 'user' | 'request'>;

/** The members' names by their ids, for each organization. Without a connection, these are all there is. */
const known = new Map<string, ReadonlyMap<string, string>>();

/** Asks the node for the members' names; never fails. */
export async function learnNames({ request }: Asking, organizationId: string): Promise<void> {
  try {
    const members = readMembers(await request(`/api/orgs/${organizationId}/members`));
    known.set(organizationId, new Map(members.map(({ id, displayName }) => [id, displayName])));
  } catch {
    // The names that are known stay.
  }
}

/** For instance "Ben Okri’s text", by the writer's user id. */
export async function whoseText(
  account: Asking,
  organizationId: string,
  userId: string,
): Promise<string> {
  if (userId === account.user?.id) return 'your text';
  if (userId === NODE) return 'Wovent’s text';
  if (userId === '') return UNKNOWN;
  const isKnown = (): boolean => known.get(organizationId)?.has(userId) === true;
  if (!isKnown() && mayReachNode()) {
    await Promise.race([learnNames(account, organizationId), pause(LONGEST_WAIT_MS)]);
  }
  const names = known.get(organizationId);
  if (!names) return UNKNOWN;
  return isKnown() ? `${names.get(userId)}’s text` : 'a former member’s text';
}

/** The same for lines that stand in a field now. Somebody else may have written on in it since. */
export async function whoseLines(
  account: Asking,
  workspace: LocalWorkspace,
  { type, id, field }: { readonly type: EntityType; readonly id: string; readonly field: string },
  lines: readonly string[],
): Promise<string> {
  const writes = historyOf(workspace.ops)(type, id).filter(
    ({ actor, patch = {} }) => actor !== MERGE_ACTOR && Object.hasOwn(patch, field),
  );
  const lacksThem = ({ patch }: (typeof writes)[number]): boolean => {
    const present = new Set(textOf(patch?.[field]).split(/\r\n?|\n/));
    return lines.some((line) => !present.has(line));
  };
  const edit = writes[writes.findLastIndex(lacksThem) + 1] ?? writes.at(-1);
  const userId = edit ? writerIn(workspace, edit) : '';
  return userId === account.user?.id ? SAVED_EARLIER : whoseText(account, workspace.id, userId);
}
