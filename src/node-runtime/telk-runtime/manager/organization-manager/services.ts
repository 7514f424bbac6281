// What all operations of the manager share: their collaborators, who may ask, and the way to write.

import type { FeatureOrganization } from '../../../../public/common/feature-organizations.js';
import type { MaterializedRecord } from '../../../../public/log/core.js';
import type { AuthService } from '../../../accounts/auth-service.js';
import type { NoteFailure } from '../../../common/log.js';
import type { WithLock } from '../../../common/queue-lock.js';
import { refusalsOf } from '../../../common/refusal.js';
import { isoTime } from '../../../common/time.js';
import { isAdministrator } from '../../../workforce/administrator.js';
import type { AutonomousMission } from '../../../workforce/autonomous-workforce.js';
import { findManager } from '../../../workforce/employees.js';
import type { NodeAuthority } from '../../../workforce/node-authority.js';
import type { Asker } from '../../../workforce/unattended-work.js';
import type {
  LoadedOrganization,
  LoadOrganization,
} from '../../../workspace/organization-loader.js';
import type { RoomDecision, RoomWriter } from '../../../workspace/room-writer.js';
import type { WorkspaceRooms } from '../../../workspace/workspace-rooms.js';
import type { GraphRunner } from '../../missions/graph-runner.js';

export const VESK_ORG_MANAGER_SCHEMA = 'wovent.vesk.organizational-manager.v1';

const MOST_CHANGES = 12;
export interface ManagerServices {
  readonly root: string;
  readonly authority: Pick<NodeAuthority, 'requireGrant' | 'enroll' | 'list'>;
  readonly graphRunner: Pick<
    GraphRunner,
    'submit' | 'summarize' | 'findMission' | 'begunAssignments' | 'endMonitored'
  >;
  /** The missions that people have ordered under “Autonomous AI workforce”, which the graph doesn't have. */
  readonly listOrdered: (asker: Asker) => Promise<readonly Pick<AutonomousMission, 'status'>[]>;
  readonly resolvePrincipal: AuthService['currentAIPrincipal'];
  readonly verifyApprovedRoleHandoff: AuthService['verifyApprovedRoleHandoff'];
  readonly rooms: WorkspaceRooms;
  /** The organization's lock, which `writeToRoom` takes too. */
  readonly withLock: WithLock;
  readonly loadOrganization: LoadOrganization;
  readonly writeToRoom: RoomWriter;
  readonly maker: FeatureOrganization;
  readonly now: () => number;
  /** For what fails while nobody waits for an answer. */
  readonly note: NoteFailure;
}

export const managerRefusal = refusalsOf('VESK_MANAGER');

export const timestamp = ({ now }: ManagerServices): string => isoTime(now());

export function requireAuthority(
  { organizationId, requester }: Asker,
  least: 'owner' | 'admin',
): void {
  if (
    !isAdministrator(requester, organizationId) ||
    (least === 'owner' && requester.organizationRole !== 'owner')
  ) {
    throw managerRefusal(
      403,
      'Current organization owner/admin authority required',
      'AI_MANAGER_DENIED',
    );
  }
}

const notEnrolled = () => managerRefusal(409, 'VESK manager not enrolled');

export function requireManager(organization: LoadedOrganization): MaterializedRecord {
  const manager = findManager(organization);
  if (!manager) throw notEnrolled();
  return manager;
}

/** The manager's one way to change a room. `decide` runs inside the organization's lock. */
export async function mutate<Answer>(
  { rooms, writeToRoom }: Pick<ManagerServices, 'rooms' | 'writeToRoom'>,
  organizationId: string,
  decide: (
    organization: LoadedOrganization,
  ) => RoomDecision<Answer> | Promise<RoomDecision<Answer>>,
  { evenIfFull = false } = {},
): Promise<Answer> {
  // Where nobody has written anything yet, the manager hasn't either.
  if (!(await rooms.roomState(organizationId))) throw notEnrolled();
  const full = () => managerRefusal(429, 'VESK manager organization write capacity exceeded');
  const conflict = 'VESK_MANAGER: Concurrent organization update; retry';
  const actor = 'vesk-organization-manager-v1';
  const order = { organizationId, actor, conflict, ...(!evenIfFull && { full }) };
  return writeToRoom(order, async (organization) => {
    const decision = await decide(organization);
    if (decision.changes.length > MOST_CHANGES) throw full();
    return decision;
  });
}
