// The forms in which answers show users and organizations.

import { sha256Hex } from '../../common/digests.js';
import { memberByUserId } from './database.js';
import { cleanPerson, firstWord } from './people.js';
import type { OrganizationRecord, UserRecord } from './records.js';

/**
 * An empty preferredName counts as missing here, since || also passes over empty text. The first
 * word of the cleaned display name then stands in: "Ann Lee" gives "Ann".
 */
export const preferredName = (user: Pick<UserRecord, 'displayName' | 'preferredName'>): string =>
  user.preferredName || firstWord(cleanPerson(user.displayName));

/** The id of an organization's own manager; older records have none and get one from their id. */
export function organizationManagerId({
  id,
  veskManagerInstanceId,
}: Pick<OrganizationRecord, 'id' | 'veskManagerInstanceId'>): string {
  if (veskManagerInstanceId) return veskManagerInstanceId;
  // The id follows from the organization's id alone, so it comes out the same each time without
  // being saved. Another prefix would give every organization without a stored id a new manager
  // id.
  const h = sha256Hex(`wovent-vesk-manager-instance-v1:${id}`);
  // Digits 12 and 16 of the digest are skipped; a fixed 5 and a take their places, which gives the
  // 8-4-4-4-12 form of a version 5 UUID.
  return `${h.slice(0, 8)}-${h.slice(8, 12)}-5${h.slice(13, 16)}-a${h.slice(17, 20)}-${h.slice(20, 32)}`;
}

/**
 * Fields are named one by one so that salt and passwordHash stay out of answers.
 */
export const publicUser = (user: UserRecord) => ({
  id: user.id,
  email: user.email,
  displayName: user.displayName,
  preferredName: preferredName(user),
  mustChangePassword: user.mustChangePassword === true,
});

/**
 * Whether the key goes along is up to the caller; a userId without a membership gets no role and
 * an empty title, not an error.
 */
export function publicOrg(organization: OrganizationRecord, userId: string, withKey: boolean) {
  const member = memberByUserId(organization.members, userId);
  return {
    id: organization.id,
    name: organization.name,
    kind: organization.kind,
    role: member?.role,
    parentOrganizationId: organization.parentOrganizationId ?? null,
    veskManagerInstanceId: organizationManagerId(organization),
    positionTitle: member?.positionTitle ?? '',
    keyEpoch: organization.keyEpoch ?? 1,
    ...(withKey ? { secret: organization.secret } : {}),
  };
}
