import type { Access } from './access.js';
import type { CallAndRecord } from './recorded-call.js';

/** What the bridge's operations work with. */
export interface BridgeParts extends Access {
  readonly root: string;
  readonly clock: () => Date;
  /** Changes a connection after the call in flight and before all calls that wait. */
  readonly lockedChange: <Result>(work: () => Promise<Result>) => Promise<Result>;
  /** For calls to providers. The node makes one at a time, while no connection changes. */
  readonly lockedCall: <Result>(work: () => Promise<Result>) => Promise<Result>;
  readonly callAndRecord: CallAndRecord;
}
