// An open page keeps the code with which it was loaded, but gets the parts that it has yet to load from
// the node as it is now. After an update the two don't fit together, so the page loads anew once its
// member loses nothing by it, and opens where they were.

import { fieldsOf, textOrEmpty } from '../common/fields.js';
import { hasUnfinished, isOccupied } from '../ui/occupied.js';
import { isAnswerLate } from '../ui/waiting.js';

const LONGEST_WAIT_MS = 5000;

const ownVersion = document.querySelector<HTMLMetaElement>('meta[name="version"]')?.content;

/** What this page was told by the one that it replaced: the version that it is for, and the section. */
const { renewedFor, page: formerSection } = fieldsOf(history.state);

/** The section that was open before the page loaded anew by itself; empty after any other start. */
export const sectionBeforeRenewal = (): string =>
  renewedFor === undefined ? '' : textOrEmpty(formerSection);

/** The version of the files that this page would get now, from the node or else from the offline worker. */
async function versionOffered(): Promise<unknown> {
  const signal = AbortSignal.timeout(LONGEST_WAIT_MS);
  const response = await fetch('./version.json', { cache: 'no-store', signal });
  return response.ok ? response.json() : undefined;
}

/** A field that the member has filled in and left, for instance to look something up elsewhere. */
const USED_FIELD = '#view :is(:user-valid, :user-invalid)';

const isInterruptible = (): boolean =>
  !isOccupied() && !hasUnfinished() && !isAnswerLate() && !document.querySelector(USED_FIELD);

/** Loads the page anew if the node has been updated since, and if nothing on it would be lost. */
export async function renewPage(): Promise<void> {
  const version = await versionOffered().catch(() => undefined);
  // Where a copy of the former page is kept on the way, loading it once more would change nothing.
  const isNewer = typeof version === 'string' && ![ownVersion, renewedFor].includes(version);
  if (!isNewer || !isInterruptible()) return;
  history.replaceState({ ...fieldsOf(history.state), renewedFor: version }, '');
  location.reload();
}
