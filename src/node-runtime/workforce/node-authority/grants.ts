// What each AI employee may do on this node: granted by the owner, for seven days.

import { randomUUID } from 'node:crypto';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import type { WorkspacePrincipal } from '../../accounts/auth-service/principals.js';
import { amend } from '../../common/journal-file.js';
import { refusal } from '../../common/refusal.js';
import { DAY_MS, isoTime } from '../../common/time.js';
import { requireAdministrator } from '../administrator.js';
import { SOFTWARE_KEY } from './identity.js';
import { type AuthorityState, grantsOf, isActiveGrant, type NodeGrant } from './journal.js';
import { isScope, requireDependencies, SCOPES, type Scope } from './scopes.js';

const GRANT_MS = 7 * DAY_MS;
const Scopes = is.list(isScope, { min: 1, max: 8 });

export type NodeGrantView = NodeGrant & typeof SOFTWARE_KEY;

export interface Asking {
  readonly organizationId: string;
  readonly requester: WorkspacePrincipal;
}

const viewOf = (grant: NodeGrant): NodeGrantView => ({
  ...grant,
  revokedAt: grant.revokedAt ?? null,
  ...SOFTWARE_KEY,
});

function requireOwner({ requester, organizationId }: Asking): void {
  requireAdministrator(requester, organizationId);
  if (requester.organizationRole !== 'owner') {
    throw refusal(403, 'Only organization owner may enroll or revoke VESK nodes');
  }
}

export function createGrants({ journal, identity, now }: AuthorityState) {
  /** The caller has checked that the employee belongs to the organization. */
  async function enroll(
    order: Asking & { readonly employeeId: string; readonly scopes: unknown },
  ): Promise<NodeGrantView> {
    const { organizationId, employeeId, scopes, requester } = order;
    requireOwner(order);
    if (!isUuidInAnyCase(employeeId) || !Scopes(scopes) || new Set(scopes).size < scopes.length) {
      throw refusal(
        400,
        'Only approved owner-granted reasoning, document, spreadsheet and calendar scopes can be enrolled',
      );
    }
    requireDependencies(scopes);
    const { nodeId } = await identity();
    return journal.change(({ grants }) => {
      const issued = now();
      const active = grantsOf(organizationId, grants).filter(
        (grant) => grant.employeeId === employeeId && isActiveGrant(grant, issued),
      );
      // A grant that was made under an earlier key of the node is not reused, because
      // `requireGrant` refuses it.
      const identical = active.find(
        (grant) =>
          grant.nodeId === nodeId &&
          grant.scopes.length === scopes.length &&
          scopes.every((scope) => grant.scopes.includes(scope)),
      );
      if (identical) return viewOf(identical);
      const createdAt = isoTime(issued);
      for (const superseded of active) amend(grants, superseded, { revokedAt: createdAt });
      const grant: NodeGrant = {
        id: randomUUID(),
        nodeId,
        organizationId,
        employeeId,
        scopes: scopes.toSorted(),
        approvedBy: requester.userId,
        createdAt,
        expiresAt: issued + GRANT_MS,
        revokedAt: null,
      };
      grants.push(grant);
      return viewOf(grant);
    });
  }

  async function revoke(order: Asking & { readonly grantId: unknown }): Promise<NodeGrantView> {
    const { organizationId, grantId } = order;
    requireOwner(order);
    if (!isUuidInAnyCase(grantId)) throw refusal(400, 'Invalid enrollment identifier');
    return journal.change(({ grants }) => {
      const grant = grantsOf(organizationId, grants).find(({ id }) => id === grantId);
      if (!grant) throw refusal(404, 'No enrollment for this organization');
      const revokedAt = grant.revokedAt || isoTime(now());
      return viewOf(amend(grants, grant, { revokedAt }));
    });
  }

  async function list({ organizationId, requester }: Asking) {
    requireAdministrator(requester, organizationId);
    const { grants } = await journal.read();
    const { nodeId, fingerprint } = await identity();
    return {
      node: { id: nodeId, fingerprint, ...SOFTWARE_KEY },
      grants: grantsOf(organizationId, grants).map(viewOf),
      capabilities: SCOPES,
      externalProviderPermissions: [],
      externalToolsEnabled: false,
    };
  }

  async function requireGrant(
    order: Asking & { readonly employeeId: string; readonly scope: Scope },
  ): Promise<NodeGrant> {
    const { organizationId, employeeId, scope, requester } = order;
    requireAdministrator(requester, organizationId);
    if (!isScope(scope)) throw refusal(403, 'Unprovisioned capability');
    const { nodeId } = await identity();
    const { grants } = await journal.read();
    const time = now();
    const grant = grantsOf(organizationId, grants).findLast(
      (each) =>
        each.employeeId === employeeId &&
        each.nodeId === nodeId &&
        isActiveGrant(each, time) &&
        each.scopes.includes(scope),
    );
    if (!grant) {
      throw refusal(
        403,
        'VESK node is not enrolled for this organization, employee and permission',
        'AI_GRANT_MISSING',
      );
    }
    return grant;
  }

  return { enroll, revoke, list, requireGrant };
}
