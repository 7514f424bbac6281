// The page's direct line to the organization's other devices that are online now. Changes go over
// it sealed for one device each; whatever it loses arrives with the next pull.

import { isUuid } from '../common/identifiers.js';
import { is } from '../common/shapes.js';
import {
  Envelope,
  type OperationEnvelope,
  openJson,
  sealJson,
  type WorkspaceKey,
} from '../log/crypto.js';
import { channelAddress, closeQuietly, frameFields, isUsable } from './live-channel.js';
import { makeOutgoingQueue } from './outgoing-queue.js';

export const CHANNEL_CLOSED = 'Node offline; persistent sync remains available';

const DEVICE_ID_KEY = 'wovent-node-device-id';
const MOST_ENVELOPES = 4;
const LONGEST_CHUNK = 30_000;
/** The code with which the node closes a connection that it doesn't take. */
const REFUSED = 1008;

const SealedFrame = is.object({ from: is.id, seq: is.integer(), iv: is.text(), data: is.text() });
const Payload = is.object({
  type: is.oneOf('operations'),
  messages: is.list(Envelope, { max: MOST_ENVELOPES }),
});

interface NodeTransferOptions {
  readonly orgId: string;
  readonly token: string;
  readonly workspaceKey: WorkspaceKey;
  /** Gets each list of envelopes that another device sent; the next one waits for it. */
  readonly onTransfer: (envelopes: readonly OperationEnvelope[]) => Promise<void> | void;
  /**
   * `isRefused` when the node itself has closed the connection. It takes one window of each browser, and
   * some twenty devices.
   */
  readonly onStatus: (text: string, isRefused?: boolean) => void;
}

interface Connection {
  readonly orgId: string;
  readonly token: string;
  readonly socket: WebSocket;
  /** The other devices, each with the number of the last frame taken from it. */
  readonly peers: Map<string, number>;
  sendToAll(envelopes: readonly OperationEnvelope[]): Promise<unknown>;
}

let current: Connection | null = null;
let unsavedDeviceId = '';

/** What identifies this browser profile among the organization's devices. */
function ownDeviceId(): string {
  const stored = localStorage.getItem(DEVICE_ID_KEY);
  if (isUuid(stored)) return stored;
  unsavedDeviceId ||= crypto.randomUUID();
  try {
    localStorage.setItem(DEVICE_ID_KEY, unsavedDeviceId);
  } catch {
    // With a full storage the id lasts until the page is closed, which is enough to take part.
  }
  return unsavedDeviceId;
}

/** Cuts a list into chunks that fit a frame. An envelope too long for any is left to the relay. */
function chunksOf(envelopes: readonly OperationEnvelope[]): OperationEnvelope[][] {
  const chunks: OperationEnvelope[][] = [];
  let length = 0;
  for (const envelope of envelopes) {
    const added = JSON.stringify(envelope).length + 1;
    if (added - 1 > LONGEST_CHUNK) continue;
    const chunk = chunks.at(-1);
    if (chunk && chunk.length < MOST_ENVELOPES && length + added <= LONGEST_CHUNK) {
      chunk.push(envelope);
      length += added;
    } else {
      chunks.push([envelope]);
      length = added + 1;
    }
  }
  return chunks;
}

function connect(address: string, options: NodeTransferOptions): Connection {
  const { orgId, token, workspaceKey, onTransfer, onStatus } = options;
  const deviceId = ownDeviceId();
  const socket = new WebSocket(address);
  const peers: Connection['peers'] = new Map();
  const outgoing = makeOutgoingQueue();
  let lastSeq = 0;
  let received: Promise<void> = Promise.resolve();

  const isCurrent = (): boolean => current?.socket === socket;
  const binding = (from: string, to: string, seq: number): string =>
    `wovent-node-transfer-v1|${orgId}|${from}|${to}|${seq}`;

  async function sendTo(peer: string, messages: readonly OperationEnvelope[]): Promise<boolean> {
    if (!peers.has(peer)) return false;
    lastSeq += 1;
    const seq = lastSeq;
    const payload = { type: 'operations', messages };
    const sealed = await sealJson(payload, workspaceKey, binding(deviceId, peer, seq));
    if (socket.readyState !== WebSocket.OPEN) return false;
    socket.send(JSON.stringify({ type: 'sealed', to: peer, seq, ...sealed }));
    return true;
  }

  async function open(frame: unknown): Promise<void> {
    if (!SealedFrame(frame)) return;
    const { from, seq } = frame;
    const last = peers.get(from);
    if (last === undefined || seq <= last) return;
    const payload = await openJson(frame, workspaceKey, binding(from, deviceId, seq));
    if (!Payload(payload) || !isCurrent()) return;
    if (peers.has(from)) peers.set(from, seq);
    await onTransfer(payload.messages);
  }

  async function receive(frame: Readonly<Record<string, unknown>> | null): Promise<void> {
    if (!isCurrent()) return;
    if (!frame) throw new Error('Not a frame');
    const { type, deviceId: peer } = frame;
    if (type === 'registered' && Array.isArray(frame.peers)) {
      for (const peer of frame.peers) if (isUuid(peer)) peers.set(peer, -1);
      onStatus('Dedicated Node connected');
    } else if (type === 'peer-joined' && isUuid(peer)) {
      // A device that comes back counts its frames from the beginning.
      peers.set(peer, -1);
    } else if ((type === 'peer-left' || type === 'peer-unavailable') && isUuid(peer)) {
      peers.delete(peer);
    } else if (type === 'sealed') {
      await open(frame);
    }
  }

  socket.addEventListener('open', () => {
    if (isCurrent()) socket.send(JSON.stringify({ type: 'register', orgId, deviceId, token }));
  });
  socket.addEventListener('message', ({ data }) => {
    received = received
      .then(() => receive(frameFields(data)))
      .catch(() => onStatus('Node transfer rejected unverified data'));
  });
  socket.addEventListener('close', ({ code }) => {
    if (!isCurrent()) return;
    current = null;
    onStatus(CHANNEL_CLOSED, code === REFUSED);
  });

  return {
    orgId,
    token,
    socket,
    peers,
    sendToAll: (envelopes) =>
      Promise.all(
        chunksOf(envelopes).flatMap((chunk) =>
          [...peers.keys()].map((peer) => outgoing.add(() => sendTo(peer, chunk))),
        ),
      ),
  };
}

/** Ends the connection without reporting anything. */
export function closeNodeTransfer(): void {
  const last = current;
  current = null;
  if (last) closeQuietly(last.socket);
}

/** Makes sure that this device is connected with the organization's others. */
export function ensureNodeTransfer(options: NodeTransferOptions): void {
  const { orgId, token, onStatus } = options;
  const address = channelAddress('/api/node-transfer');
  if (!address || !token || !orgId) return;
  if (current?.orgId === orgId && current.token === token && isUsable(current.socket)) return;
  closeNodeTransfer();
  try {
    current = connect(address, options);
  } catch {
    onStatus('Dedicated Node unavailable');
  }
}

/** Hands envelopes that the relay has accepted to every other device that is online. */
export async function broadcastNodeChanges(
  envelopes: readonly OperationEnvelope[] | null | undefined,
): Promise<void> {
  await current?.sendToAll(envelopes ?? []);
}
