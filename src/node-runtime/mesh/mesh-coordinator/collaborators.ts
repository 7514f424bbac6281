import type { AuthService } from '../../accounts/auth-service.js';
import type { Features, GuardAnswer } from '../../workforce/features.js';
import type { Worklogs } from '../../workforce/worklogs.js';
import type { LoadedOrganization } from '../../workspace/organization-loader.js';
import type { Registry } from './registry.js';

/** What the coordinator's operations work with. */
export interface Collaborators {
  readonly registry: Registry;
  readonly authorize: AuthService['authorizeAIManager'];
  readonly resolvePrincipal: AuthService['currentAIPrincipal'];
  readonly appendReceipt: Worklogs['appendMeshReceipt'];
  readonly load: (organizationId: string) => Promise<LoadedOrganization>;
  readonly clock: () => number;
  /** The address at which workers reach this node; empty when there is no gateway. */
  readonly gateway?: string;
  readonly features: Features;
  readonly guardAnswer: GuardAnswer;
}

export interface MeshOptions extends Omit<Collaborators, 'registry' | 'clock'> {
  readonly root: string;
  readonly clock?: () => number;
}
