import type { ManagerPrincipal } from '../../accounts/auth-service/principals.js';
import type { Access } from './access.js';
import type { CallAndRecord } from './recorded-call.js';

/** What the bridge's operations work with. */
export interface BridgeParts extends Access {
  readonly root: string;
  readonly clock: () => Date;
  /** Changes a connection after the call in flight and before all calls that wait. */
  readonly lockedChange: <Result>(
    caller: Pick<ManagerPrincipal, 'userId'>,
    work: () => Promise<Result>,
  ) => Promise<Result>;
  /**
   * For calls to providers. The node makes one at a time, while no connection changes. Organizations
   * take turns, and so do the members of each; nobody waits in two of them at once.
   */
  readonly lockedCall: <Result>(
    caller: Pick<ManagerPrincipal, 'organizationId' | 'userId'>,
    work: () => Promise<Result>,
  ) => Promise<Result>;
  readonly callAndRecord: CallAndRecord;
}
