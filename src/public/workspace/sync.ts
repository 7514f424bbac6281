// The sync step: sends this device's new edits to the node's encrypted relay and fetches those of
// the others. The page works on its own copy; a step only ever brings copies together.
//
//   const sync = createSync({
//     workspace: store.workspace,
//     persist: store.persist,
//     account,
//     redraw,                               // redraws the page without disturbing anybody's typing
//     status: createSyncStatusArea(),
//     channels: { ensureRealtime, ensureNodeTransfer, broadcastNodeChanges },
//   });
//   void sync.syncNow();

import { mergeOperationLogs } from '../log/core.js';
import {
  getWorkspaceKey,
  inviteProof,
  type OperationEnvelope,
  type WorkspaceKey,
} from '../log/crypto.js';
import { statusOf } from '../ui/node-calls.js';
import type { AccountApi, LocalWorkspace } from '../ui/page.js';
import { heldEdits, unsentEdits } from './organization-key-epoch.js';
import { exchangeWithRoom } from './sync/exchange.js';
import { openEnvelopes } from './sync/relay-client.js';
import type { SyncStatusArea } from './sync/status-area.js';

/** The live channels to the node, as their modules offer them. */
export interface SyncChannels {
  ensureRealtime(options: {
    readonly id: string;
    readonly proof: string;
    readonly token: string;
    readonly onChange: () => void;
    readonly onStatus: (text: string) => void;
  }): void;
  ensureNodeTransfer(options: {
    readonly orgId: string;
    readonly token: string;
    readonly workspaceKey: WorkspaceKey;
    readonly onTransfer: (envelopes: readonly OperationEnvelope[]) => Promise<void>;
    readonly onStatus: (text: string) => void;
  }): void;
  broadcastNodeChanges(envelopes: readonly OperationEnvelope[]): Promise<void>;
}

export interface SyncOptions {
  readonly workspace: () => LocalWorkspace | null;
  readonly account: () => Pick<AccountApi, 'token' | 'organizations'> | null;
  readonly persist: () => void;
  readonly redraw: () => void;
  readonly status: SyncStatusArea;
  readonly channels: SyncChannels;
  /** Told when the relay refuses this member: a role, the key or the membership has changed. */
  readonly onRefused?: () => void;
  /** Where the node is, when that is not where the page came from. */
  readonly origin?: string;
  readonly now?: () => number;
}

export interface Sync {
  /** Runs one step for the active workspace, unless one is running; never fails. */
  syncNow(): Promise<void>;
  /**
   * Runs a whole step, after the one that is running if any; true when the active workspace then
   * has everything that the room holds.
   */
  catchUp(): Promise<boolean>;
}

const REDRAW_INTERVAL = 1000;

const timeOfDay = new Intl.DateTimeFormat('en-CA', { hour: '2-digit', minute: '2-digit' });

/** Which edits the relay will not get, or "". Whoever made them must not take them for shared. */
function describeUnshared(record: LocalWorkspace, tooLong: number, mayPush: boolean): string {
  const count = mayPush ? tooLong : unsentEdits(record).length;
  if (count === 0) return '';
  return mayPush
    ? ` · ${count} edit(s) too long to share remain on this device`
    : ` · ${count} edit(s) remain on this device, since viewers can’t share changes`;
}

export function createSync(options: SyncOptions): Sync {
  const { workspace, account, persist, redraw, status, channels } = options;
  const { origin = '', now = Date.now } = options;
  let running: Promise<boolean> | null = null;
  let roomChanged = false;
  let unshared = '';

  const isActive = (record: LocalWorkspace): boolean => workspace()?.id === record.id;

  const mayPush = ({ id }: LocalWorkspace): boolean =>
    account()?.organizations.find((organization) => organization.id === id)?.role !== 'viewer';

  async function runStep(record: LocalWorkspace): Promise<void> {
    const { id, secret } = record;
    const token = account()?.token ?? '';
    const [key, proof] = await Promise.all([getWorkspaceKey(secret), inviteProof(secret)]);
    let lastRedraw = now();
    const tooLong = await exchangeWithRoom({
      workspace: record,
      url: `${origin}/api/workspaces/${id}`,
      token,
      secret,
      key,
      proof,
      mayPush: () => mayPush(record),
      hasRoomChanged() {
        const changed = roomChanged;
        roomChanged = false;
        return changed;
      },
      onProgress() {
        persist();
        // A long download shows what has come so far.
        if (now() - lastRedraw < REDRAW_INTERVAL) return;
        redraw();
        lastRedraw = now();
      },
      onPushed(envelopes) {
        // The channel only speeds things up: what it loses, the other devices pull.
        channels.broadcastNodeChanges(envelopes).catch(() => {});
      },
    });

    unshared = describeUnshared(record, tooLong, mayPush(record));
    const held = heldEdits(record).length;
    if (held > 0) {
      const detail = `${held} local edit(s) held for explicit member review`;
      status.setSync('Key rotation review required', detail, 'idle');
    } else {
      const detail = `Last synchronized ${timeOfDay.format(now())}${unshared}`;
      status.setSync('Relay connected', detail, 'ok');
    }

    channels.ensureNodeTransfer({
      orgId: id,
      token,
      workspaceKey: key,
      async onTransfer(envelopes) {
        const isWanted = (): boolean => isActive(record) && record.secret === secret;
        const operations = await openEnvelopes(envelopes, key).catch(() => []);
        if (operations.length === 0 || !isWanted()) return;
        record.ops = mergeOperationLogs(record.ops, operations);
        persist();
        redraw();
      },
      onStatus(text) {
        if (isActive(record) && unshared === '') status.setDetail(text);
      },
    });
    channels.ensureRealtime({
      id,
      proof,
      token,
      onChange() {
        if (!isActive(record)) return;
        // A step that is running looks once more before it ends.
        roomChanged = true;
        void syncNow();
      },
      onStatus(text) {
        if (isActive(record)) status.setState(text);
      },
    });
    redraw();
  }

  async function step(record: LocalWorkspace): Promise<boolean> {
    status.setSync('Checking relay', 'Offline edits remain on device', 'idle');
    try {
      await runStep(record);
      return true;
    } catch (error) {
      const detail = (error instanceof Error && error.message) || 'Relay unavailable';
      status.setSync('Offline / local only', detail, 'error');
      if (statusOf(error) === 403) options.onRefused?.();
      return false;
    } finally {
      running = null;
      // Another organization was chosen meanwhile, and its own step had to wait.
      if (!isActive(record)) void syncNow();
    }
  }

  async function syncNow(): Promise<void> {
    const record = workspace();
    if (running || !record) return;
    running = step(record);
    await running;
  }

  async function catchUp(): Promise<boolean> {
    if (running) {
      await running;
      return catchUp();
    }
    const record = workspace();
    if (!record) return false;
    running = step(record);
    return running;
  }

  return { syncNow, catchUp };
}
