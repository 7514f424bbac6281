// The meetings' signalling channel: passes session descriptions and connectivity candidates between
// the members in one room. Sound and pictures go from browser to browser and never reach the node.

import type { Server } from 'node:http';
import type { WebSocket } from 'ws';
import { fieldsOf } from '../../public/common/fields.js';
import { isKeyText } from '../../public/common/identifiers.js';
import { type Infer, is } from '../../public/common/shapes.js';
import { cutText } from '../../public/common/text.js';
import { LONGEST_MEETING_FRAME, MOST_PARTICIPANTS } from '../../public/messenger/meeting-limits.js';
import type { CallerRequest, VaultPrincipal } from '../accounts/auth-service/principals.js';
import { frameJson, openChannel, send } from '../common/channels.js';
import { isOwnOrigin } from '../common/http.js';
import { logFailure } from '../common/log.js';
import { demand, isRefusal, refusal } from '../common/refusal.js';
import type { Environment } from '../common/settings.js';
import { secureSignalingTransport } from '../http/trusted-signaling-transport.js';

const MOST_FRAMES = 45;
const WINDOW_MS = 3000;
const LONGEST_ERROR = 180;
const POLICY_VIOLATION = 1008;
const DENIED = 'Meeting signal denied';

const Join = is.exact({
  type: is.oneOf('join'),
  organizationId: is.id,
  roomId: is.id,
  token: isKeyText,
});
type Join = Infer<typeof Join>;
const Signal = is.exact({
  type: is.oneOf('offer', 'answer', 'candidate'),
  to: is.id,
  data: is.anything,
});
const Candidate = is.nullable(is.object({ candidate: is.text({ max: 3000 }) }));
const Description = is.object({ type: is.text(), sdp: is.text({ max: 12_000 }) });

/** A connection that has joined, with the data of its join request. */
interface Seat extends Join {
  readonly userId: string;
  /** The participants' connections by user, in the order in which they joined. */
  readonly room: Map<string, WebSocket>;
}

export interface MeetingSignalingOptions {
  readonly authorize: (request: CallerRequest, organizationId: string) => Promise<VaultPrincipal>;
  readonly maxPeers?: number;
  readonly environment?: Environment;
  /** How long a new connection may take to join. */
  readonly joinMs?: number;
  /** How often a participant's membership is checked while they send nothing. */
  readonly recheckMs?: number;
  /** How long a participant's connection may take to answer when they join from another. */
  readonly answerMs?: number;
  readonly now?: () => number;
}

const roomKey = ({ organizationId, roomId }: Join): string => `${organizationId}:${roomId}`;
const isOpen = (socket: WebSocket): boolean => socket.readyState === socket.OPEN;

export function attachMeetingSignaling(server: Server, options: MeetingSignalingOptions) {
  const {
    maxPeers = MOST_PARTICIPANTS,
    joinMs = 8000,
    recheckMs = 20_000,
    answerMs = 5000,
    now = () => performance.now(),
  } = options;
  const rooms = new Map<string, Seat['room']>();

  /** The user behind a join while they are a member; fails when their session is refused. */
  async function memberOf({ token, organizationId }: Join): Promise<string | null> {
    const caller = await options.authorize(
      { headers: { authorization: `Bearer ${token}` } },
      organizationId,
    );
    const belongs =
      caller.organizationId === organizationId && caller.activeMemberIds.includes(caller.userId);
    return belongs ? caller.userId : null;
  }

  /** Ends the connection of somebody who is no longer a member. */
  async function keepsSeat(socket: WebSocket, seat: Seat): Promise<boolean> {
    if ((await memberOf(seat)) === seat.userId) return true;
    socket.close(POLICY_VIOLATION, 'Meeting membership revoked');
    return false;
  }

  /**
   * A phone that goes from one network to another leaves a dead connection behind. Its member can join
   * again as soon as that has given up the seat.
   */
  function endUnlessAnswering(socket: WebSocket): void {
    const silence = setTimeout(() => socket.terminate(), answerMs).unref();
    socket.once('pong', () => clearTimeout(silence));
    socket.ping();
  }

  function enter(socket: WebSocket, join: Join, userId: string): Seat {
    const room = rooms.get(roomKey(join)) ?? new Map<string, WebSocket>();
    const earlier = room.get(userId);
    if (earlier) endUnlessAnswering(earlier);
    if (room.size >= maxPeers || earlier) {
      throw refusal(409, 'Meeting full or user already joined on another device');
    }
    const { roomId, organizationId } = join;
    const participants = [...room.keys()];
    send(socket, {
      type: 'joined',
      roomId,
      organizationId,
      selfId: userId,
      participants,
      maxPeers,
    });
    for (const other of room.values()) send(other, { type: 'peer-joined', userId });
    rooms.set(roomKey(join), room.set(userId, socket));
    return { ...join, userId, room };
  }

  function leave(seat: Seat): void {
    const { room, userId } = seat;
    room.delete(userId);
    for (const other of room.values()) send(other, { type: 'peer-left', userId });
    if (room.size === 0) rooms.delete(roomKey(seat));
  }

  async function forward(socket: WebSocket, seat: Seat, frame: unknown): Promise<void> {
    if (!Signal(frame) || frame.to === seat.userId || fieldsOf(frame).data === undefined) {
      throw refusal(400, 'Invalid scoped WebRTC signal');
    }
    // The sender may have left meanwhile. A signal after their "peer-left" would make their video
    // tile appear again.
    if (!(await keepsSeat(socket, seat)) || !isOpen(socket)) return;
    const { type, to, data } = frame;
    const addressee = seat.room.get(to);
    if (!addressee) throw refusal(404, 'Peer not in this meeting');
    if (type === 'candidate') demand(Candidate, data, 400, 'Invalid ICE candidate');
    else if (!Description(data) || data.type !== type)
      throw refusal(400, 'Invalid SDP offer/answer');
    send(addressee, { type, from: seat.userId, data });
  }

  function connected(socket: WebSocket): void {
    let seat: Seat | null = null;
    let window = { start: now(), frames: 0 };
    let handled = Promise.resolve();

    const deadline = setTimeout(
      () => socket.close(POLICY_VIOLATION, 'Meeting enrollment timeout'),
      joinMs,
    );
    const recheck = setInterval(() => {
      if (!seat) return;
      keepsSeat(socket, seat).catch(() => socket.close(POLICY_VIOLATION, 'Meeting access expired'));
    }, recheckMs).unref();

    async function handle(frame: unknown): Promise<void> {
      if (!isOpen(socket)) return;
      if (frame === undefined) throw refusal(400, DENIED);
      if (seat) return forward(socket, seat, frame);
      const join = demand(Join, frame, 400, 'Invalid meeting join');
      const userId = await memberOf(join);
      if (userId === null) throw refusal(403, 'Member access denied');
      // A connection that closed meanwhile has had its clean-up, and would keep the seat for ever.
      if (!isOpen(socket)) return;
      seat = enter(socket, join, userId);
      clearTimeout(deadline);
    }

    function answerFailure(error: unknown): void {
      if (!isRefusal(error)) logFailure(error);
      const text = isRefusal(error) ? cutText(error.message, LONGEST_ERROR) : '';
      send(socket, { type: 'error', error: text || DENIED });
    }

    socket.on('message', (data, isBinary) => {
      if (now() - window.start > WINDOW_MS) window = { start: now(), frames: 0 };
      window.frames += 1;
      if (window.frames > MOST_FRAMES) {
        socket.close(POLICY_VIOLATION, 'Meeting signal rate exceeded');
        return;
      }
      // Frames are handled one after another: two joins at once would take two seats, of which the
      // close frees only one.
      handled = handled.then(() => handle(frameJson(data, isBinary))).catch(answerFailure);
    });
    socket.on('close', () => {
      clearTimeout(deadline);
      clearInterval(recheck);
      if (seat) leave(seat);
    });
  }

  const channel = openChannel(server, {
    path: '/api/meetings/signal',
    longestFrame: LONGEST_MEETING_FRAME,
    admits: (request) =>
      isOwnOrigin(request) &&
      secureSignalingTransport(request, { env: options.environment }).allowed,
    connected,
  });
  return { close: () => channel.close('Meeting service shutting down') };
}
