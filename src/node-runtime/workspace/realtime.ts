// The realtime channel: tells the open pages of an organization that its room has changed. It
// carries no data; the pages fetch that from the relay.

import type { IncomingMessage, Server } from 'node:http';
import type { WebSocket } from 'ws';
import { fieldsOf } from '../../public/common/fields.js';
import { isKeyText, isUuid } from '../../public/common/identifiers.js';
import type { AuthService } from '../accounts/auth-service.js';
import { frameJson, openChannel, send } from '../common/channels.js';
import { sameSecret } from '../common/digests.js';
import { isLoopbackAddress, isOwnOrigin } from '../common/http.js';
import { refusal } from '../common/refusal.js';
import type { Environment } from '../common/settings.js';
import { secureSignalingTransport } from '../http/trusted-signaling-transport.js';
import type { WorkspaceRooms } from './workspace-rooms.js';

const LONGEST_FRAME = 4096;
const SHORTEST_TOKEN = 16;
const LONGEST_TOKEN = 8192;
/**
 * Nobody has so many windows open. Each costs the node a look at every change. The oldest make way, since on a
 * bad line many may have lost their page.
 */
const MOST_OF_MEMBER = 100;

/** What a page sends in order to be told of an organization's changes. */
interface Subscription {
  readonly organizationId: string;
  readonly proof: string;
  readonly token: string;
}

interface Subscriber extends Subscription {
  readonly userId: string;
}

interface RealtimeChannel {
  /** Tells every subscriber who is still entitled to it. Returns at once and never fails. */
  notify(organizationId: string, total: number): void;
  /** Ends all connections. */
  close(): Promise<void>;
}

interface RealtimeOptions
  extends Pick<AuthService, 'authorizeWorkspace'>,
    Pick<WorkspaceRooms, 'roomState'> {
  readonly environment?: Environment;
  /** How long a new connection may take to subscribe. */
  readonly subscribeMs?: number;
  /** How often a subscriber's right is checked while nothing happens. */
  readonly recheckMs?: number;
}

/** Pages that reach the node from elsewhere must themselves have come over HTTPS. */
const isTrustedPage = (request: IncomingMessage): boolean =>
  isOwnOrigin(request) &&
  (!request.headers.origin ||
    isLoopbackAddress(request.socket.remoteAddress) ||
    request.headers.origin.startsWith('https:'));

function subscriptionOf(frame: unknown): Subscription | null {
  const { type, id, proof, token, ...others } = fieldsOf(frame);
  return type === 'subscribe' &&
    isUuid(id) &&
    isKeyText(proof) &&
    typeof token === 'string' &&
    token.length >= SHORTEST_TOKEN &&
    token.length <= LONGEST_TOKEN &&
    Object.keys(others).length === 0
    ? { organizationId: id, proof, token }
    : null;
}

const revoke = (socket: WebSocket): void =>
  socket.close(1008, 'Realtime membership or workspace key revoked');

export function attachRealtime(server: Server, options: RealtimeOptions): RealtimeChannel {
  const { subscribeMs = 5000, recheckMs = 8000, environment } = options;
  const subscribers = new Map<string, Map<WebSocket, Subscriber>>();

  /** The room as a subscriber may know it; fails as soon as membership or key have changed. */
  async function check({ organizationId, proof, token }: Subscription) {
    const principal = await options.authorizeWorkspace(
      { headers: { authorization: `Bearer ${token}` } },
      organizationId,
    );
    const room = await options.roomState(organizationId);
    if (!room || !sameSecret(room.proof, proof)) throw refusal(403, 'Workspace access denied');
    return { userId: principal?.userId ?? '', total: room.total };
  }

  function leave(socket: WebSocket, organizationId: string): void {
    const sockets = subscribers.get(organizationId);
    sockets?.delete(socket);
    if (sockets?.size === 0) subscribers.delete(organizationId);
  }

  function join(socket: WebSocket, subscription: Subscriber): void {
    const { organizationId, userId } = subscription;
    const sockets = subscribers.get(organizationId) ?? new Map<WebSocket, Subscriber>();
    const own = [...sockets].filter(([, other]) => other.userId === userId);
    const [oldest] = own;
    if (oldest && own.length >= MOST_OF_MEMBER) {
      sockets.delete(oldest[0]);
      revoke(oldest[0]);
    }
    subscribers.set(organizationId, sockets.set(socket, subscription));
    let checking = false;
    const recheck = setInterval(() => {
      if (checking) return;
      checking = true;
      check(subscription)
        .catch(() => revoke(socket))
        .finally(() => {
          checking = false;
        });
    }, recheckMs);
    recheck.unref();
    socket.on('close', () => {
      clearInterval(recheck);
      leave(socket, organizationId);
    });
  }

  async function subscribe(socket: WebSocket, frame: unknown): Promise<void> {
    const subscription = subscriptionOf(frame);
    if (!subscription) throw refusal(400, 'Invalid subscription');
    const { userId, total } = await check(subscription);
    if (socket.readyState !== socket.OPEN) return;
    join(socket, { ...subscription, userId });
    send(socket, { type: 'subscribed', workspace: subscription.organizationId, total });
  }

  const channel = openChannel(server, {
    path: '/api/realtime',
    longestFrame: LONGEST_FRAME,
    admits: (request) =>
      secureSignalingTransport(request, { env: environment }).allowed && isTrustedPage(request),
    connected(socket) {
      const deadline = setTimeout(() => socket.close(1008, 'Authentication timeout'), subscribeMs);
      socket.on('close', () => clearTimeout(deadline));
      // Only the first frame is read. Later ones are ignored.
      socket.once('message', (data, isBinary) => {
        subscribe(socket, frameJson(data, isBinary)).then(
          () => clearTimeout(deadline),
          () => revoke(socket),
        );
      });
    },
  });

  return {
    notify(organizationId, total) {
      for (const [socket, subscription] of subscribers.get(organizationId) ?? []) {
        check(subscription).then(
          () => send(socket, { type: 'changed', total }),
          () => revoke(socket),
        );
      }
    },
    close: () => channel.close('Realtime service shutting down'),
  };
}
