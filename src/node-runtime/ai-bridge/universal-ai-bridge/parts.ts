import type { Access } from './access.js';
import type { CallAndRecord } from './recorded-call.js';

/** What the bridge's operations work with. */
export interface BridgeParts extends Access {
  readonly root: string;
  readonly clock: () => Date;
  /** One lock for the node: every call to a provider and every change of a file takes it. */
  readonly locked: <Result>(work: () => Promise<Result>) => Promise<Result>;
  readonly callAndRecord: CallAndRecord;
}
