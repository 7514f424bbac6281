// Which revision of a document is in force, and who approved one.

import { type Member, readMembers } from '../../accounts/account-ui/answers.js';
import { isUuid } from '../../common/identifiers.js';
import {
  type ControlledDocumentEntry,
  lifecycleOf,
  logicalKeyOf,
  type Review,
  versionOf,
} from '../document-entry.js';
import type { DocumentControlOptions } from './options.js';

/** An approval that is repeated later changes nothing, so the first one counts. */
export const approvalOf = ({ reviewHistory = [] }: ControlledDocumentEntry): Review | undefined =>
  reviewHistory.find(({ state }) => state === 'approved');

/** The approved revision of each document, by its logical key. */
export function revisionsInForce(
  documents: readonly ControlledDocumentEntry[],
): ReadonlyMap<string, ControlledDocumentEntry> {
  const approved = documents
    .filter((entry) => lifecycleOf(entry) === 'approved')
    .sort((a, b) => versionOf(a) - versionOf(b));
  return new Map(approved.map((entry) => [logicalKeyOf(entry), entry]));
}

/** The names of those who approved something. The entries only have their ids. */
export function createReviewers({
  account,
  onUpdated,
}: Pick<DocumentControlOptions, 'account' | 'onUpdated'>) {
  const names = new Map<string, string>();

  const nameIn = (members: readonly Member[], id: string): string =>
    members.find((member) => member.id === id)?.displayName || 'a former member';

  return {
    /** Looks up whoever is still unknown. Without the names, the register is as useful. */
    async learn(
      organizationId: string,
      isCurrent: () => boolean,
      documents: readonly ControlledDocumentEntry[],
    ): Promise<void> {
      const unknown = documents.flatMap((entry) => {
        const id = approvalOf(entry)?.reviewedBy;
        return isUuid(id) && !names.has(id) ? [id] : [];
      });
      if (unknown.length === 0) return;
      const answer = await account()
        .request(`/api/orgs/${organizationId}/members`)
        .catch(() => null);
      if (answer === null || !isCurrent()) return;
      const members = readMembers(answer);
      for (const id of unknown) names.set(id, nameIn(members, id));
      onUpdated();
    },
    nameOf: ({ reviewedBy = '' }: Review): string => names.get(reviewedBy) ?? '',
    reset: () => names.clear(),
  };
}
