// The node's live channels. Each server has one listener for upgrades, which hands a connection to
// the channel of its path and refuses every other path.

import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';

/** How long a peer may take to answer the close of its connection when the channel ends. */
const FAREWELL_MS = 1000;
/** After how much silence the system asks whether a peer is still there. */
const SILENCE_MS = 30_000;
/** A peer that reads too slowly loses frames instead of filling the node's memory. */
const MOST_UNREAD_BYTES = 1024 * 1024;

export interface ChannelOptions {
  readonly path: string;
  /** A longer frame ends its connection. */
  readonly longestFrame: number;
  /** Whether an upgrade request may connect; a refused one gets no answer. */
  readonly admits: (request: IncomingMessage) => boolean;
  readonly connected: (socket: WebSocket) => void;
}

export interface Channel {
  /** Ends every connection and refuses new ones. */
  close(reason: string): void;
}

type Accept = (request: IncomingMessage, socket: Duplex, head: Buffer) => void;

const channelsOfServers = new WeakMap<Server, Map<string, Accept>>();

function channelsOf(server: Server): Map<string, Accept> {
  const known = channelsOfServers.get(server);
  if (known) return known;
  const channels = new Map<string, Accept>();
  channelsOfServers.set(server, channels);
  server.on('upgrade', (request, socket, head) => {
    // An upgraded socket has no listener left, and one broken connection would end the process.
    socket.on('error', () => socket.destroy());
    const accept = channels.get((request.url ?? '').split('?', 1)[0] ?? '');
    if (accept) accept(request, socket, head);
    else socket.destroy();
  });
  return channels;
}

/** Opens a channel on a server. */
export function openChannel(server: Server, options: ChannelOptions): Channel {
  const { path, longestFrame, admits, connected } = options;
  const channels = channelsOf(server);
  const endpoint = new WebSocketServer({
    noServer: true,
    maxPayload: longestFrame,
    perMessageDeflate: false,
  });
  channels.set(path, (request, socket, head) => {
    if (!admits(request)) {
      socket.destroy();
      return;
    }
    // A device that fell asleep or lost its network never says goodbye.
    request.socket.setKeepAlive(true, SILENCE_MS);
    endpoint.handleUpgrade(request, socket, head, (connection) => {
      // A close follows every error, and the channel clears up after that.
      connection.on('error', () => undefined);
      connected(connection);
    });
  });
  return {
    close(reason) {
      channels.delete(path);
      for (const connection of endpoint.clients) connection.close(1001, reason);
      const farewell = setTimeout(() => {
        for (const connection of endpoint.clients) connection.terminate();
      }, FAREWELL_MS);
      endpoint.close(() => clearTimeout(farewell));
    },
  };
}

/** The JSON value of a frame; undefined when it holds none. */
export function frameJson(data: RawData, isBinary: boolean): unknown {
  if (isBinary || !Buffer.isBuffer(data)) return undefined;
  try {
    return JSON.parse(data.toString('utf8'));
  } catch {
    return undefined;
  }
}

/** Sends a frame to a connection that is still open and read from. */
export function send(socket: WebSocket, frame: object): void {
  if (socket.readyState !== socket.OPEN || socket.bufferedAmount > MOST_UNREAD_BYTES) return;
  socket.send(JSON.stringify(frame));
}
