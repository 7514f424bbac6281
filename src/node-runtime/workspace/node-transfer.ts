// The device channel: devices of one organization that are online together hand each other their
// changes. The node passes on what they sealed for one another and can neither read nor redirect
// it. Whatever is dropped here arrives through the relay.

import type { IncomingMessage, Server } from 'node:http';
import type { WebSocket } from 'ws';
import { fieldsOf } from '../../public/common/fields.js';
import { isIvText, isKeyText, isUuid } from '../../public/common/identifiers.js';
import type { AuthService } from '../accounts/auth-service.js';
import { frameJson, openChannel, send } from '../common/channels.js';
import { isOwnOrigin } from '../common/http.js';
import { refusal } from '../common/refusal.js';
import { DAY_MS } from '../common/time.js';

const LONGEST_FRAME = 64_000;
const MOST_DEVICES = 150;
const MOST_DEVICES_OF_ORGANIZATION = 20;
const MOST_SEALED_FRAMES = 16;
const RATE_WINDOW_MS = 1000;
const LONGEST_SENDING_MS = DAY_MS;
const SEALED_DATA = /^[\w-]+$/;
/** The web views of the mobile client and of the local shell, whose pages come from no node. */
const WEB_VIEW_ORIGINS: ReadonlySet<string> = new Set(['wovent://localhost', 'http://localhost']);

interface Device {
  readonly socket: WebSocket;
  readonly organizationId: string;
  readonly deviceId: string;
  readonly token: string;
  lastSeq: number;
  /** When the latest sealed frames arrived, as many as may come within one window. */
  readonly sealedAt: number[];
}

interface SealedFrame {
  readonly to: string;
  readonly seq: number;
  readonly iv: string;
  readonly data: string;
}

export interface NodeTransfer {
  /** Organizations with at least one registered device. */
  readonly activeOrganizations: number;
  readonly activeDevices: number;
  /** Ends all connections. */
  close(): Promise<void>;
}

interface NodeTransferOptions extends Pick<AuthService, 'authorizeWorkspace'> {
  /** How long a new connection may take to register. */
  readonly registerMs?: number;
  readonly now?: () => number;
}

const isTrustedPage = (request: IncomingMessage): boolean =>
  isOwnOrigin(request) || WEB_VIEW_ORIGINS.has(request.headers.origin ?? '');

const reject = (socket: WebSocket): void => socket.close(1008, 'Transfer protocol rejected');
const violation = () => refusal(400, 'Transfer protocol rejected');

function sealedFrame(frame: unknown): SealedFrame | null {
  const { type, to, seq, iv, data } = fieldsOf(frame);
  return type === 'sealed' &&
    isUuid(to) &&
    Number.isSafeInteger(seq) &&
    isIvText(iv) &&
    typeof data === 'string' &&
    data.length >= 24 &&
    data.length <= 57_000 &&
    SEALED_DATA.test(data)
    ? { to, seq: seq as number, iv, data }
    : null;
}

export function attachNodeTransfer(server: Server, options: NodeTransferOptions): NodeTransfer {
  // A time of day that is set back would have every device refused until it is made up.
  const { registerMs = 5000, now = () => performance.now() } = options;
  const organizations = new Map<string, Map<string, Device>>();

  const activeDevices = (): number =>
    [...organizations.values()].reduce((sum, devices) => sum + devices.size, 0);

  const authorize = (
    { organizationId, token }: Pick<Device, 'organizationId' | 'token'>,
    writing: boolean,
  ): Promise<unknown> =>
    options.authorizeWorkspace(
      { headers: { authorization: `Bearer ${token}` } },
      organizationId,
      writing,
    );

  function tellOthers(device: Device, type: 'peer-joined' | 'peer-left'): void {
    for (const peer of organizations.get(device.organizationId)?.values() ?? []) {
      if (peer !== device) send(peer.socket, { type, deviceId: device.deviceId });
    }
  }

  function leave(device: Device): void {
    const devices = organizations.get(device.organizationId);
    if (!devices?.delete(device.deviceId)) return;
    if (devices.size === 0) organizations.delete(device.organizationId);
    tellOthers(device, 'peer-left');
  }

  async function register(socket: WebSocket, frame: unknown): Promise<Device> {
    const { type, orgId: organizationId, deviceId, token } = fieldsOf(frame);
    if (type !== 'register' || !isUuid(organizationId) || !isUuid(deviceId) || !isKeyText(token)) {
      throw violation();
    }
    await authorize({ organizationId, token }, false);
    const devices = organizations.get(organizationId) ?? new Map<string, Device>();
    if (
      socket.readyState !== socket.OPEN ||
      devices.size >= MOST_DEVICES_OF_ORGANIZATION ||
      devices.has(deviceId) ||
      activeDevices() >= MOST_DEVICES
    ) {
      throw violation();
    }
    const device = { socket, organizationId, deviceId, token, lastSeq: -1, sealedAt: [] };
    const peers = [...devices.keys()];
    organizations.set(organizationId, devices.set(deviceId, device));
    socket.on('close', () => leave(device));
    send(socket, { type: 'registered', orgId: organizationId, deviceId, peers });
    tellOthers(device, 'peer-joined');
    return device;
  }

  async function forward(device: Device, { to, ...sealed }: SealedFrame): Promise<void> {
    const peer = organizations.get(device.organizationId)?.get(to);
    if (!peer) {
      send(device.socket, { type: 'peer-unavailable', deviceId: to });
      return;
    }
    try {
      await authorize(peer, false);
    } catch {
      reject(peer.socket);
      return;
    }
    send(peer.socket, { type: 'sealed', from: device.deviceId, ...sealed });
  }

  async function receive(device: Device, frame: unknown, arrived: number): Promise<void> {
    if (fieldsOf(frame).type === 'ping') {
      await authorize(device, false);
      send(device.socket, { type: 'pong' });
      return;
    }
    await authorize(device, true);
    const sealed = sealedFrame(frame);
    if (!sealed || sealed.seq <= device.lastSeq) throw violation();
    const { sealedAt } = device;
    if (sealedAt.length === MOST_SEALED_FRAMES) {
      const earliest = sealedAt.shift() ?? 0;
      if (arrived - earliest < RATE_WINDOW_MS) throw violation();
    }
    sealedAt.push(arrived);
    device.lastSeq = sealed.seq;
    await forward(device, sealed);
  }

  function connected(socket: WebSocket): void {
    const opened = now();
    const deadline = setTimeout(() => socket.close(1008, 'Authentication required'), registerMs);
    socket.on('close', () => clearTimeout(deadline));
    let device: Device | null = null;
    // One frame after another, or the order of their numbers would be lost.
    let earlier = Promise.resolve();
    let waiting = 0;

    async function handle(frame: unknown, arrived: number): Promise<void> {
      if (socket.readyState !== socket.OPEN) return;
      if (frame === undefined || arrived - opened > LONGEST_SENDING_MS) throw violation();
      if (device) {
        await receive(device, frame, arrived);
        return;
      }
      device = await register(socket, frame);
      clearTimeout(deadline);
    }

    async function handleNext(frame: unknown, arrived: number): Promise<void> {
      try {
        await handle(frame, arrived);
      } catch {
        reject(socket);
      }
      waiting -= 1;
      if (waiting === 0) socket.resume();
    }

    socket.on('message', (data, isBinary) => {
      const frame = frameJson(data, isBinary);
      const arrived = now();
      waiting += 1;
      // Whoever sends faster than the node answers waits, instead of filling its memory.
      socket.pause();
      earlier = earlier.then(() => handleNext(frame, arrived));
    });
  }

  const channel = openChannel(server, {
    path: '/api/node-transfer',
    longestFrame: LONGEST_FRAME,
    admits: (request) => isTrustedPage(request) && activeDevices() < MOST_DEVICES,
    connected,
  });

  return {
    get activeOrganizations() {
      return organizations.size;
    },
    get activeDevices() {
      return activeDevices();
    },
    close: () => channel.close('Transfer service shutting down'),
  };
}
