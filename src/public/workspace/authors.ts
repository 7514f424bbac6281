// What a device knows about who wrote a workspace's operations. The relay sends this along with
// them, as stamps. For edits that the relay has not confirmed yet, the device itself remembers who
// made them.

import { type Fields, fieldsOf } from '../common/fields.js';
import { isOwnerOrAdmin, type Role } from '../common/roles.js';
import { is } from '../common/shapes.js';
import { textOf } from '../common/text.js';
import { type Author, NODE } from '../log/authorship.js';
import type { WorkspaceOperation } from '../log/core.js';
import { isDecision } from '../log/versions/edit-ids.js';

const RELAY_ORIGIN = 'authenticated-relay-v1';

/** Who the relay says wrote an operation, and where it stands in the room. */
export interface Stamp {
  readonly place: number;
  /** `NODE`, a member's id, or '' for a copy that nobody answers for. */
  readonly userId: string;
  /** The member's role at that time; '' in old stamps, which don't have it. */
  readonly role: string;
}

export interface Authors {
  /** By `opId`, for the operations that `needsAuthor`. */
  readonly stamps: ReadonlyMap<string, Stamp>;
  /** For how many of the room's envelopes the stamps have been requested. */
  readonly stampedTo: number;
  /** The user ids of the present owners and admins. */
  readonly managers: readonly string[];
  /** Who made the edits that the room has not confirmed, by `opId`. */
  readonly makers: ReadonlyMap<string, string>;
}

/** The signed-in member, as the list of memberships has them. */
export interface SignedIn {
  readonly userId: string;
  readonly role: Role;
}

/**
 * Whether a device has to know who wrote an operation. Only records about the AI workforce and
 * reviewed templates depend on that, and keeping a stamp for every operation would take up storage.
 */
export const needsAuthor = ({ entityType }: WorkspaceOperation): boolean =>
  entityType.startsWith('ai-') || entityType === 'template';

/** Only those who wrote one of two versions may decide between them. */
export const needsStamp = (edit: WorkspaceOperation): boolean =>
  needsAuthor(edit) || isDecision(edit);

export function readStamp(envelope: unknown, place: number): Stamp {
  const { verifiedWriterUserId, verifiedWriterRole, writerIdentityOrigin } = fieldsOf(envelope);
  if (verifiedWriterUserId === undefined && writerIdentityOrigin === undefined) {
    return { place, userId: NODE, role: '' };
  }
  return writerIdentityOrigin === RELAY_ORIGIN
    ? { place, userId: textOf(verifiedWriterUserId), role: textOf(verifiedWriterRole) }
    : { place, userId: '', role: '' };
}

export function authorIn(
  { stamps, managers, makers }: Authors,
  opId: string,
  signedIn: SignedIn | undefined,
): Author | undefined {
  const stamp = stamps.get(opId);
  if (stamp) {
    const { place, userId, role } = stamp;
    const isInCharge = userId === NODE || (role ? isOwnerOrAdmin(role) : managers.includes(userId));
    return { userId, isInCharge, place };
  }
  const maker = makers.get(opId);
  if (maker === undefined) return undefined;
  const isOwn = maker === signedIn?.userId;
  return {
    userId: isOwn ? maker : '',
    isInCharge: isOwn && isOwnerOrAdmin(signedIn.role),
    place: Number.POSITIVE_INFINITY,
  };
}

// The stored form groups the operations by writer, so that a writer's id isn't repeated for each.

const Row = is.list(is.anything);

export function authorsText({ stamps, stampedTo, managers, makers }: Authors): Fields {
  const rows = new Map<string, unknown[]>();
  for (const [opId, { place, userId, role }] of stamps) {
    const writer = `${role}:${userId}`;
    const row = rows.get(writer) ?? [];
    rows.set(writer, row);
    row.push(opId, place);
  }
  return {
    stamps: Object.fromEntries(rows),
    stampedTo,
    managers,
    makers: Object.fromEntries(makers),
  };
}

export function readAuthors(stored: unknown): Authors {
  const { stamps: rows, stampedTo, managers, makers } = fieldsOf(stored);
  const stamps = new Map<string, Stamp>();
  for (const [writer, row] of Object.entries(fieldsOf(rows))) {
    const [role = '', userId = ''] = writer.split(':');
    if (!Row(row)) continue;
    for (let index = 0; index + 1 < row.length; index += 2) {
      const [opId, place] = [row[index], row[index + 1]];
      if (typeof opId === 'string' && typeof place === 'number') {
        stamps.set(opId, { place, userId, role });
      }
    }
  }
  return {
    stamps,
    stampedTo: is.integer({ min: 0 })(stampedTo) ? stampedTo : 0,
    managers: is.list(is.text())(managers) ? managers : [],
    makers: new Map(
      Object.entries(fieldsOf(makers)).filter(
        (entry): entry is [string, string] => typeof entry[1] === 'string',
      ),
    ),
  };
}
