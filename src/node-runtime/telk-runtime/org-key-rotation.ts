// Removes a member so that the organization's old key opens nothing that is written afterwards: the
// organization gets a new key, and everything that it stores under the old one is sealed again. It
// works on the files themselves and only while no node runs. What the member downloaded before stays
// readable to them.

import { randomBytes } from 'node:crypto';
import { resolve } from 'node:path';
import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { readAccountFile } from '../accounts/auth-service/database.js';
import type { AccountDatabase, OrganizationRecord } from '../accounts/auth-service/records.js';
import { ORGANIZATION_KEY_BYTES, organizationKey } from '../common/envelopes.js';
import { assertNoPendingOrgKeyRotations } from '../workspace/key-rotation/pending.js';
import { refused } from '../workspace/key-rotation/refused.js';
import { rekeyBridgeCredentials } from './org-key-rotation/bridge-credentials.js';
import {
  replaceTogether,
  restoreTogether,
  TELK_ORG_REKEY_SCHEMA,
} from './org-key-rotation/journal.js';
import { rekeySealedStores } from './org-key-rotation/ledgers.js';
import { compact } from './org-key-rotation/sealing.js';
import { rekeyDocuments, rekeyRoom, rekeyRoomBackups } from './org-key-rotation/workspace.js';

export {
  assertNoPendingOrgKeyRotations,
  listPendingOrgKeyRotations,
} from '../workspace/key-rotation/pending.js';
export { TELK_ORG_REKEY_SCHEMA } from './org-key-rotation/journal.js';
export { clearLeftovers } from './org-key-rotation/leftovers.js';

/** The organization from which the member may be removed. */
function organizationWithout(
  { orgs }: Readonly<AccountDatabase>,
  organizationId: string,
  removeUserId: string,
): OrganizationRecord {
  const organization = orgs.find(({ id }) => id === organizationId);
  if (!Array.isArray(organization?.members)) throw refused('organization not registered', 404);
  const { members } = organization;
  const member = members.find(({ userId }) => userId === removeUserId);
  if (!member || member.role === 'owner') {
    throw refused('only a non-owner enrolled member can be revoked', 403);
  }
  if (!members.some(({ role }) => role === 'owner')) throw refused('current owner missing', 403);
  return organization;
}

const nextEpoch = (keyEpoch: unknown): number =>
  typeof keyEpoch === 'number' && Number.isSafeInteger(keyEpoch) && keyEpoch > 0 ? keyEpoch + 1 : 2;

/** The accounts once the member is removed and the organization has its new key. */
function accountsWithout(
  accounts: Readonly<AccountDatabase>,
  organization: OrganizationRecord,
  removeUserId: string,
  key: Pick<OrganizationRecord, 'secret' | 'keyEpoch'>,
): AccountDatabase {
  const { documentServiceSessions } = accounts;
  const changed: OrganizationRecord = {
    ...organization,
    members: organization.members.filter(({ userId }) => userId !== removeUserId),
    ...key,
    lastKeyRotationAt: new Date().toISOString(),
    revokedMemberCount: (organization.revokedMemberCount ?? 0) + 1,
  };
  return {
    ...accounts,
    orgs: accounts.orgs.map((each) => (each === organization ? changed : each)),
    // Whoever holds an open invitation could join again; a document session has the old key.
    invites: accounts.invites.filter(({ orgId, used }) => orgId !== organization.id || used),
    ...(documentServiceSessions && {
      documentServiceSessions: documentServiceSessions.filter(
        ({ organizationId }) => organizationId !== organization.id,
      ),
    }),
  };
}

/** Removes one member and changes the organization's key, wholly or not at all. */
export async function rotateOfflineOrganizationKey(order: {
  /** The data root. */
  readonly root: string;
  readonly organizationId: string;
  readonly removeUserId: string;
  readonly offlineExclusive: boolean;
  readonly ownerConfirmed: boolean;
  /** A last look, once no node can start any more, before the first file is replaced. */
  readonly beforeReplacing?: () => Promise<void>;
}) {
  const { organizationId, removeUserId, offlineExclusive, ownerConfirmed, beforeReplacing } = order;
  const root = resolve(order.root);
  if (
    !isUuidInAnyCase(organizationId) ||
    !isUuidInAnyCase(removeUserId) ||
    !offlineExclusive ||
    !ownerConfirmed
  ) {
    throw refused('owner-approved offline member rotation required', 403);
  }
  await assertNoPendingOrgKeyRotations(root);
  const { name: accountFile, bytes: priorAccounts, accounts } = await readAccountFile(root);
  const organization = organizationWithout(accounts, organizationId, removeUserId);
  const oldKey = organizationKey(organization.secret);
  if (!oldKey) throw refused('current organization secret invalid', 503);
  const newKey = randomBytes(ORGANIZATION_KEY_BYTES);
  const keyEpoch = nextEpoch(organization.keyEpoch);
  try {
    const { changedFiles, prepared } = await replaceTogether({
      root,
      organizationId,
      keyEpoch,
      beforeReplacing,
      async prepare(stageFile) {
        const rekeying = { root, organizationId, oldKey, newKey, keyEpoch, stageFile };
        const migratedOperations = await rekeyRoom(rekeying);
        await rekeyRoomBackups(rekeying);
        const migratedDocuments = await rekeyDocuments(rekeying);
        const sealed = await rekeySealedStores(rekeying);
        await rekeyBridgeCredentials(rekeying, removeUserId);
        // Last, so that the new key counts only once everything is sealed under it. What was read at
        // the start is what is replaced: another change since then ends the rotation.
        const key = { secret: newKey.toString('base64url'), keyEpoch };
        const next = accountsWithout(accounts, organization, removeUserId, key);
        await stageFile(accountFile, priorAccounts, compact(next));
        return {
          migratedOperations,
          migratedDocuments,
          migratedReviewedExperiences: sealed.lessons,
          invalidatedOldKeyQualificationReviews: sealed.documentReviews,
          migratedVerifiedSheetAudits: sealed.audits,
          migratedVerifiedSheetPeerReviews: sealed.peerReviews,
          migratedHumanSheetQualificationReviews: sealed.analystReviews,
        };
      },
    });
    return {
      schema: TELK_ORG_REKEY_SCHEMA,
      organizationId,
      removedMemberId: removeUserId,
      keyEpoch,
      ...prepared,
      changedFiles,
      forwardAccessRevoked: true,
      priorDownloadedCiphertextCannotBeRevoked: true,
      offlineOnly: true,
    } as const;
  } finally {
    oldKey.fill(0);
    newKey.fill(0);
  }
}

/** Brings an organization back to its state before an interrupted rotation. */
export async function recoverOfflineOrgKeyRotation(order: {
  readonly root: string;
  readonly organizationId: string;
  readonly offlineExclusive: boolean;
}) {
  const { organizationId, offlineExclusive } = order;
  if (!isUuidInAnyCase(organizationId) || !offlineExclusive) {
    throw refused('offline owner recovery authorization required', 403);
  }
  const recovered = await restoreTogether(resolve(order.root), organizationId);
  return recovered ? { recovered, organizationId, previousStateRestored: true } : { recovered };
}
