// Lays out a whole tree of organizations that one person owns, in one go or not at all. One owner on
// both sides of every link needs no second consent; members, keys and files stay where they are.

import { fieldsOf, hasOnlyFields } from '../../public/common/fields.js';
import { isUuid, readUuid } from '../../public/common/identifiers.js';
import { cutText, isSameName } from '../../public/common/text.js';
import { refusalsOf } from '../common/refusal.js';
import { isoTime } from '../common/time.js';
import { organizationById } from './auth-service/database.js';
import {
  FOUNDED_TOO_MANY,
  foundedBy,
  MOST_FOUNDED,
  newOrganization,
} from './auth-service/organizations.js';
import { givenText, isPlainText } from './auth-service/people.js';
import {
  type AccountDatabase,
  isOrganizationKind,
  type OrganizationRecord,
} from './auth-service/records.js';
import { isOwner } from './auth-service/sessions.js';
import { withParent } from './organization-hierarchy/tree.js';

const MAX_NODES = 35;
const KEY = /^[a-z][a-z0-9-]{1,45}$/;

interface Placed {
  readonly key: string;
  readonly id: string;
  readonly name: string;
}

const refuse = refusalsOf('HIERARCHY_BULK');

/**
 * Reads one node of the blueprint. `known` has the keys of the nodes before it, to which it may
 * refer.
 */
function readNode(value: unknown, known: ReadonlyMap<string, string>) {
  const fields = fieldsOf(value);
  const { key, name, kind, parentKey = 'root', allowExistingReparent = false } = fields;
  const trimmed = typeof name === 'string' && isPlainText(name) ? name.trim() : '';
  if (
    !hasOnlyFields(fields, ['key', 'name', 'kind', 'parentKey', 'allowExistingReparent']) ||
    typeof key !== 'string' ||
    !KEY.test(key) ||
    known.has(key) ||
    trimmed.length < 3 ||
    trimmed.length > 100 ||
    !isOrganizationKind(kind) ||
    typeof parentKey !== 'string' ||
    !known.has(parentKey) ||
    typeof allowExistingReparent !== 'boolean'
  ) {
    throw refuse(400, `Invalid, duplicate or out-of-order node: ${cutText(givenText(key), 45)}`);
  }
  return { key, name: trimmed, kind, parentKey, allowExistingReparent };
}

/**
 * The organizations as the blueprint leaves them so far. Their list is made anew only at the end: the
 * lookups of a new list go through all of it, which for 35 nodes in a row would hold up the whole node.
 */
function draftOf({ orgs }: Pick<AccountDatabase, 'orgs'>) {
  const changed = new Map<string, OrganizationRecord>();
  return {
    find: (id: string | null | undefined): OrganizationRecord | undefined =>
      changed.get(id ?? '') ?? organizationById(orgs, id ?? ''),
    put: (organization: OrganizationRecord) => void changed.set(organization.id, organization),
    list: (): readonly OrganizationRecord[] => [
      ...orgs.map((organization) => changed.get(organization.id) ?? organization),
      ...[...changed.values()].filter(({ id }) => !organizationById(orgs, id)),
    ],
  };
}

type Draft = ReturnType<typeof draftOf>;

/** Whether one organization is an ancestor of another. Refuses parents that form a circle. */
function isAbove(
  draft: Draft,
  organization: OrganizationRecord,
  from: OrganizationRecord,
): boolean {
  const seen = new Set<string>();
  for (let at: OrganizationRecord | undefined = from; at; ) {
    if (at.id === organization.id || seen.has(at.id)) return true;
    seen.add(at.id);
    at = draft.find(at.parentOrganizationId);
  }
  return false;
}

export function applyOwnedOrganizationBlueprint(
  database: AccountDatabase,
  callerId: string,
  request: unknown,
  randomToken: () => string,
  now: () => number = Date.now,
) {
  if (typeof randomToken !== 'function') {
    throw refuse(500, 'Secure random key generator missing');
  }
  const fields = fieldsOf(request);
  const { nodes } = fields;
  const rootOrganizationId = readUuid(fields.rootOrganizationId);
  if (
    !isUuid(callerId) ||
    !hasOnlyFields(fields, ['rootOrganizationId', 'nodes']) ||
    rootOrganizationId === null ||
    !Array.isArray(nodes) ||
    nodes.length < 1 ||
    nodes.length > MAX_NODES
  ) {
    throw refuse(400, 'Valid root ID and 1-35 ordered hierarchy nodes required');
  }
  const root = organizationById(database.orgs, rootOrganizationId);
  if (!root || !isOwner(root, callerId)) throw refuse(403, 'You must own the root organization');

  const at = isoTime(now());
  const draft = draftOf(database);
  /** The caller's own organizations, also those that earlier nodes have just made. */
  const own = [...foundedBy(database, callerId)];
  const idByKey = new Map([['root', root.id]]);
  const created: Placed[] = [];
  const linked: Placed[] = [];
  const reused: Placed[] = [];
  const moved: (Placed & { readonly previousParentOrganizationId: string })[] = [];

  function findExisting(name: string): OrganizationRecord | undefined {
    const [first, second] = own.filter((organization) => isSameName(organization.name, name));
    if (second) throw refuse(409, 'Ambiguous existing organization name');
    return draft.find(first?.id);
  }

  function place(
    existing: OrganizationRecord,
    parent: OrganizationRecord,
    node: ReturnType<typeof readNode>,
  ) {
    const { id, name, parentOrganizationId: previous } = existing;
    if (id === parent.id) throw refuse(409, 'Organization cannot parent itself');
    const moves = Boolean(previous) && previous !== parent.id;
    const mayMove = node.allowExistingReparent && isOwner(draft.find(previous), callerId);
    if (moves && !mayMove) throw refuse(409, 'Explicit same-owner reparent permission required');
    if (isAbove(draft, existing, parent)) {
      throw refuse(409, 'Organization hierarchy would contain a cycle');
    }
    const placed = { key: node.key, id, name };
    if (previous === parent.id) {
      reused.push(placed);
      return;
    }
    draft.put(withParent(existing, parent.id, at));
    if (previous) moved.push({ ...placed, previousParentOrganizationId: previous });
    else linked.push(placed);
  }

  const answers = nodes.map((value: unknown) => {
    const node = readNode(value, idByKey);
    const parent = draft.find(idByKey.get(node.parentKey));
    if (!parent || !isOwner(parent, callerId)) {
      throw refuse(403, 'Parent owner permission missing');
    }
    let organization = findExisting(node.name);
    if (organization) {
      place(organization, parent, node);
    } else {
      if (own.length >= MOST_FOUNDED) throw refuse(409, FOUNDED_TOO_MANY);
      organization = withParent(
        newOrganization(node.name, node.kind, callerId, { now, randomToken }),
        parent.id,
        at,
      );
      draft.put(organization);
      own.push(organization);
      created.push({ key: node.key, id: organization.id, name: organization.name });
    }
    idByKey.set(node.key, organization.id);
    return {
      key: node.key,
      organizationId: organization.id,
      parentOrganizationId: parent.id,
      name: organization.name,
      veskManagerInstanceId: organization.veskManagerInstanceId ?? null,
    };
  });

  database.orgs = draft.list();
  return {
    schema: 'wovent.owned-organization-blueprint.v1',
    rootOrganizationId: root.id,
    created,
    linked,
    reused,
    moved,
    nodes: answers,
    rolesAutomaticallyGranted: false,
    permissionsInherited: false,
    sourceFilesCopied: false,
    legalIncorporationVerified: false,
  };
}
