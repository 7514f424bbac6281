// Brings a workspace and its room on the relay together: sends what the room lacks, then fetches what
// this device lacks.

import { mergeOperationLogs, type WorkspaceOperation } from '../../log/core.js';
import type { OperationEnvelope, WorkspaceKey } from '../../log/crypto.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { heldEdits, unsentEdits } from '../organization-key-epoch.js';
import { showHeldEditsTo } from '../store/held-by-member.js';
import {
  openEnvelopes,
  readPulled,
  requestJson,
  requireAccepted,
  sealBatch,
} from './relay-client.js';

export interface Exchange {
  readonly workspace: LocalWorkspace;
  readonly url: string;
  readonly token: string;
  /** The key text with which the step began, and what was made from it. */
  readonly secret: string;
  readonly key: WorkspaceKey;
  readonly proof: string;
  /** Whether the member may write in this organization. */
  readonly mayPush: () => boolean;
  /** Whether the room has changed since the last question. */
  readonly hasRoomChanged: () => boolean;
  /** Told after each request that changed the workspace. */
  readonly onProgress: () => void;
  /** Told of envelopes that the relay has just accepted. */
  readonly onPushed: (envelopes: readonly OperationEnvelope[]) => void;
}

/** With so many envelopes to come, the latest operation is fetched ahead of them. */
const FAR_BEHIND = 300;

/** Completes with the number of edits that are too long for the relay. */
export async function exchangeWithRoom(exchange: Exchange): Promise<number> {
  const { workspace, url, secret, key, onProgress } = exchange;
  const headers = {
    'x-workspace-proof': exchange.proof,
    'content-type': 'application/json',
    authorization: `Bearer ${exchange.token}`,
  };
  const tooLong = new Set<string>();

  const requireSameKey = (failure: string): void => {
    if (workspace.secret !== secret) throw new Error(failure);
  };

  const toSend = (): WorkspaceOperation[] =>
    exchange.mayPush() && heldEdits(workspace).length === 0
      ? unsentEdits(workspace).filter(({ opId }) => !tooLong.has(opId))
      : [];

  async function push(): Promise<void> {
    for (let waiting = toSend(); waiting.length > 0; waiting = toSend()) {
      const batch = await sealBatch(waiting, key);
      requireSameKey('Workspace key changed during sync; refresh');
      for (const id of batch.tooLong) tooLong.add(id);
      const { envelopes } = batch;
      if (envelopes.length === 0) continue;
      const body = JSON.stringify({ messages: envelopes });
      requireAccepted(await requestJson(url, { method: 'POST', headers, body }));
      requireSameKey('Workspace key changed during sync; refresh');
      for (const { id } of envelopes) workspace.sent.add(id);
      exchange.onPushed(envelopes);
      onProgress();
    }
  }

  async function fetchPage(cursor: number) {
    const page = readPulled(await requestJson(`${url}?cursor=${cursor}`, { headers }));
    const operations = await openEnvelopes(page.messages, key);
    requireSameKey('Organization key rotated during synchronization');
    return { ...page, operations };
  }

  function take(operations: readonly WorkspaceOperation[]): void {
    workspace.ops = mergeOperationLogs(workspace.ops, operations);
    for (const { opId } of operations) workspace.sent.add(opId);
    showHeldEditsTo(workspace.keyEpochQuarantine?.userId ?? '', workspace);
  }

  /**
   * Fetches the latest operation ahead of a long download. Edits made meanwhile then get clocks above
   * everything in the room, and do not lose to values that are older than themselves.
   */
  async function takeLatest(total: number): Promise<void> {
    const { operations } = await fetchPage(total - FAR_BEHIND / 2);
    take(mergeOperationLogs(operations).slice(-1));
  }

  async function pull(): Promise<void> {
    let hasLatest = false;
    let total: number;
    do {
      // Whatever was announced until now is part of this answer.
      exchange.hasRoomChanged();
      // The last envelope that this device has comes along: other devices may have filled up again
      // what the node lost, and then only that one shows it.
      const { operations, cursor, messages, ...page } = await fetchPage(
        Math.max(workspace.cursor - 1, 0),
      );
      total = page.total;
      const isSameRoom =
        workspace.cursor === 0 ||
        workspace.lastIv === undefined ||
        workspace.lastIv === messages[0]?.iv;
      if (total < workspace.cursor || !isSameRoom) {
        // The node has lost a part of the room: this device sends it all that it holds once more.
        workspace.sent = new Set();
        workspace.cursor = 0;
        workspace.lastIv = undefined;
        continue;
      }
      if (total > cursor && cursor <= workspace.cursor) throw new Error('Relay unavailable');
      workspace.lastIv = messages.at(-1)?.iv;
      if (cursor === workspace.cursor) continue;
      take(operations);
      workspace.cursor = cursor;
      if (!hasLatest && total - cursor > FAR_BEHIND) {
        await takeLatest(total);
        hasLatest = true;
      }
      onProgress();
    } while (total > workspace.cursor || exchange.hasRoomChanged());
  }

  // Edits made during the pull go out in the same step.
  do {
    await push();
    await pull();
  } while (toSend().length > 0);
  return tooLong.size;
}
