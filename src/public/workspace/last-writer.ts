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
import { sameLength } from '../log/versions/changed-lines.js';
import { isDecision, isMerge } from '../log/versions/edit-ids.js';
import { only, placesIn } from '../log/versions/places.js';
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

/** Who the writers with these user ids are, or "" where nobody can say. It asks the node at most once. */
export async function namesOf(
  account: Asking,
  organizationId: string,
  userIds: readonly string[],
): Promise<readonly string[]> {
  const isKnown = (userId: string): boolean =>
    ['', NODE].includes(userId) || known.get(organizationId)?.has(userId) === true;
  if (!userIds.every(isKnown) && mayReachNode()) {
    await Promise.race([learnNames(account, organizationId), pause(LONGEST_WAIT_MS)]);
  }
  const names = known.get(organizationId);
  return userIds.map((userId) => {
    if (userId === NODE) return 'Wovent';
    return names && userId !== '' ? (names.get(userId) ?? 'a former member') : '';
  });
}

/** For instance "Ben Okri’s text", by the writer's user id. */
export async function whoseText(
  account: Asking,
  organizationId: string,
  userId: string,
): Promise<string> {
  if (userId === account.user?.id) return 'your text';
  const [name] = await namesOf(account, organizationId, [userId]);
  return name ? `${name}’s text` : UNKNOWN;
}

/** To look for the writer of each line of a long text would take too long. */
const MOST_LINES = 50;

/**
 * The edits that brought some lines, as far as one did, and null now and then. Who writes on in a text, or chooses it,
 * brings only what is new.
 */
function* bringersOf(
  history: OperationLog,
  field: string,
  lines: readonly string[],
): Generator<WorkspaceOperation | null> {
  const { edits, seenBy, parentsOf, namesakesOf, lastText, read, slotsIn } = versionsOf(history);
  yield* read(field);
  const { from, textIn } = slotsIn(field);
  const whole = (text: string): string => `\n${withLineEnds(text, field)}\n`;
  const textBy = (edit: WorkspaceOperation | undefined): string =>
    whole(textOf(edit?.patch?.[field]));
  /** An editor can send another text under the name of the one on which somebody goes on. */
  const isInNamesake = (line: string, place: number): boolean =>
    (parentsOf(place) ?? []).some((parent) =>
      placesIn(namesakesOf(parent) & (only(place) - 1n)).some((at) =>
        textBy(edits[at]).includes(line),
      ),
    );
  const left = new Set(lines.map((line) => `\n${line}\n`));
  for (const [place, edit] of [...edits.entries()].reverse()) {
    if (left.size === 0) return;
    if (isMerge(edit) || isDecision(edit) || !edit.patch?.[field]) continue;
    const seen = seenBy(place) & ~only(place);
    const [text, before] = [textBy(edit), whole(lastText(seen, field))];
    const shorter = Math.min(text.length, before.length);
    const start = sameLength(text, before, shorter, false);
    const end = text.length - sameLength(text, before, shorter - start, true);
    for (const line of left) {
      const changed = text.slice(Math.max(start - line.length, 0), end + line.length);
      if (!changed.includes(line) || before.includes(line)) continue;
      yield null;
      // Its writer may have seen several versions, of which only the latest lacks the line.
      const isKnown = place >= from && whole(textIn(seen)).includes(line);
      if (isKnown || isInNamesake(line, place)) continue;
      left.delete(line);
      yield edit;
    }
    yield null;
  }
}

/** An editor could write texts in which that takes long, and the page has to go on meanwhile. */
const LONGEST_SEARCH_MS = 50;

/** The same; null where it takes too long. */
async function findBringers(
  ...search: Parameters<typeof bringersOf>
): Promise<OperationLog | null> {
  const found: WorkspaceOperation[] = [];
  const start = performance.now();
  let last = start;
  for (const edit of bringersOf(...search)) {
    if (edit) found.push(edit);
    if (performance.now() < last + LONGEST_SEARCH_MS) continue;
    if (performance.now() > start + LONGEST_WAIT_MS) return null;
    await pause(0);
    last = performance.now();
  }
  return found;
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
  const edits = isWhole ? [last ?? []].flat() : await findBringers(history, field, written);
  if (!edits) return UNKNOWN;
  const [userId = '', ...others] = new Set(edits.map((edit) => writerIn(workspace, edit)));
  if (others.length > 0) return UNKNOWN;
  return userId === account.user?.id ? SAVED_EARLIER : whoseText(account, workspace.id, userId);
}
