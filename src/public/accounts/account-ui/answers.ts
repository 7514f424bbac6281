// What the node answers about accounts, as typed values.

import { fieldsOf, listOf, textOrEmpty } from '../../common/fields.js';
import { isKeyText, isUuid } from '../../common/identifiers.js';
import { isRole } from '../../common/roles.js';
import { listedMembers } from '../../ui/listed-members.js';
import type { OrganizationView, UserView } from '../../ui/page.js';

/** The signed-in person with all of their memberships. */
export interface Account {
  readonly user: UserView;
  readonly organizations: readonly OrganizationView[];
}

const unreadable = (): Error => new Error('The node’s answer could not be read');

function readUser(value: unknown): UserView {
  const { id, email, displayName, preferredName, mustChangePassword } = fieldsOf(value);
  if (!isUuid(id)) throw unreadable();
  return {
    id,
    email: textOrEmpty(email),
    displayName: textOrEmpty(displayName),
    preferredName: textOrEmpty(preferredName),
    mustChangePassword: mustChangePassword === true,
  };
}

function organizationOf(value: unknown): OrganizationView | null {
  const { id, role, secret, keyEpoch, parentOrganizationId, ...fields } = fieldsOf(value);
  if (!isUuid(id) || !isRole(role) || !isKeyText(secret)) return null;
  return {
    id,
    role,
    secret,
    name: textOrEmpty(fields.name),
    kind: textOrEmpty(fields.kind),
    parentOrganizationId: isUuid(parentOrganizationId) ? parentOrganizationId : null,
    veskManagerInstanceId: textOrEmpty(fields.veskManagerInstanceId),
    positionTitle: textOrEmpty(fields.positionTitle),
    keyEpoch: Number.isSafeInteger(keyEpoch) ? Number(keyEpoch) : 1,
  };
}

export function readOrganization(answer: unknown): OrganizationView {
  const organization = organizationOf(fieldsOf(answer).organization);
  if (!organization) throw unreadable();
  return organization;
}

/** An unreadable membership is left out, so that it doesn't lock its member out of the others. */
export function readAccount(answer: unknown): Account {
  const { user, organizations } = fieldsOf(answer);
  return {
    user: readUser(user),
    organizations: listOf(organizations)
      .map(organizationOf)
      .filter((organization) => organization !== null),
  };
}

/** The session token of a sign-in or a registration. */
export function readToken(answer: unknown): string {
  const { token } = fieldsOf(answer);
  if (!isKeyText(token)) throw unreadable();
  return token;
}

export const readMembers = (answer: unknown) =>
  listedMembers(answer).flatMap(({ id, role, displayName, positionTitle }) => {
    if (!isUuid(id) || !isRole(role)) return [];
    return [
      {
        id,
        role,
        displayName: textOrEmpty(displayName),
        positionTitle: textOrEmpty(positionTitle),
      },
    ];
  });

export type Member = ReturnType<typeof readMembers>[number];
