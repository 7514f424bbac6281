// Whose a text is, in words for the members.

import { readMembers } from '../accounts/account-ui/answers.js';
import { textOf } from '../common/text.js';
import { NODE } from '../log/authorship.js';
import {
  type EntityType,
  historyOf,
  type OperationLog,
  type WorkspaceOperation,
} from '../log/core.js';
import { has, isMerge, isOfKind, only } from '../log/versions/ancestry.js';
import { versionsOf } from '../log/versions/record-versions.js';
import { isWritten, withLineEnds } from '../log/versions/written-fields.js';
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

/** To look for the writer of each line of a long text would take too long. */
const MOST_LINES = 50;

/** The edits that brought some lines, as far as one did. Who writes on in a text, or chooses it, brings only what is new. */
function bringersOf(history: OperationLog, field: string, lines: readonly string[]): OperationLog {
  const { edits, seenBy, parentsOf, namesakesOf, lastText, slotsIn } = versionsOf(history);
  const { from, textIn } = slotsIn(field);
  const isIn = (line: string, text: string): boolean =>
    `\n${withLineEnds(text, field)}\n`.includes(`\n${line}\n`);
  /** An editor can send another text under the name of the one on which somebody goes on. */
  const isInNamesake = (line: string, place: number): boolean =>
    (parentsOf(place) ?? []).some((parent) =>
      edits
        .slice(0, place)
        .some(
          (edit, at) => has(namesakesOf(parent), at) && isIn(line, textOf(edit.patch?.[field])),
        ),
    );
  return lines.flatMap((line) => {
    function brings(edit: WorkspaceOperation, place: number): boolean {
      const isNew = isIn(line, textOf(edit.patch?.[field]));
      if (!isNew || isMerge(edit) || isOfKind(edit, 'resolution')) return false;
      const seen = seenBy(place) & ~only(place);
      // Its writer may have seen several versions, of which only the latest lacks the line.
      return (
        !isIn(line, lastText(seen, field)) &&
        !isInNamesake(line, place) &&
        (place < from || !isIn(line, textIn(seen)))
      );
    }
    return edits.findLast(brings) ?? [];
  });
}

/** The same for lines that stand in a field now. */
export async function whoseLines(
  account: Asking,
  workspace: LocalWorkspace,
  { type, id, field }: { readonly type: EntityType; readonly id: string; readonly field: string },
  lines: readonly string[],
): Promise<string> {
  const history = historyOf(workspace.ops)(type, id);
  const written = lines.filter((line) => line.trim() !== '');
  const last = history.findLast((edit) => !isMerge(edit) && Object.hasOwn(edit.patch ?? {}, field));
  // Nobody has written what is gone, and all but texts is one value.
  const isWhole = written.length === 0 || !isWritten(field);
  if (!isWhole && written.length > MOST_LINES) return UNKNOWN;
  const edits = isWhole ? [last ?? []].flat() : bringersOf(history, field, written);
  const [userId = '', ...others] = new Set(edits.map((edit) => writerIn(workspace, edit)));
  if (others.length > 0) return UNKNOWN;
  return userId === account.user?.id ? SAVED_EARLIER : whoseText(account, workspace.id, userId);
}
