// The node's live channels. Each server has one listener for upgrades, which hands a connection to
// the channel of its path and refuses every other path.

import type { IncomingMessage, Server } from 'node:http';
import { createRequire } from 'node:module';
import type { Duplex } from 'node:stream';
import type { RawData, ServerOptions, WebSocket, WebSocketServer } from 'ws';
import { parseJson } from '../../public/common/text.js';
import { requireFreeHandles } from './load-once.js';
import { oncePerCause } from './log.js';

/** How long a peer may take to answer the close of its connection when the channel ends. */
const FAREWELL_MS = 1000;
/** How often each peer is asked whether it is still there; it has until the next time to answer. */
const PING_MS = 25_000;
/** A peer that reads too slowly loses frames instead of filling the node's memory. */
const MOST_UNREAD_BYTES = 1024 * 1024;
/**
 * In how many parts a frame may arrive. Each takes far more memory than the one byte that it may hold, and
 * anybody could leave hundreds of frames unfinished. Browsers send two or three.
 */
const MOST_PARTS = 250;
/** No page sends so many frames in a second. Millions of empty ones would keep the node from everybody else. */
const MOST_FRAMES = 1000;

interface ChannelOptions {
  readonly path: string;
  /** A longer frame ends its connection. */
  readonly longestFrame: number;
  /** Whether an upgrade request may connect; a refused one gets no answer. */
  readonly admits: (request: IncomingMessage) => boolean;
  readonly connected: (socket: WebSocket) => void;
}

const note = oncePerCause();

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

/**
 * Ends the connection of a device that fell asleep or lost its network: it never says goodbye. The
 * system's own probes would only reach the proxy in between, which still answers them.
 */
function endWhenSilent(connection: WebSocket): void {
  let isHeard = true;
  const hear = (): void => {
    isHeard = true;
  };
  const asking = setInterval(() => {
    if (!isHeard) {
      connection.terminate();
      return;
    }
    isHeard = false;
    connection.ping();
  }, PING_MS).unref();
  connection.on('pong', hear).on('message', hear);
  connection.on('close', () => clearInterval(asking));
}

function endWhenFlooding(connection: WebSocket): void {
  let frames = 0;
  let since = performance.now();
  const count = (): void => {
    frames += 1;
    if (frames < MOST_FRAMES) return;
    if (performance.now() - since < 1000) connection.terminate();
    frames = 0;
    since = performance.now();
  };
  connection.on('message', count).on('ping', count).on('pong', count);
}

/**
 * The package is loaded for the first connection, so that a start need not wait for it. Fails while there
 * are hardly any free file handles.
 */
function createEndpoint(options: ServerOptions): WebSocketServer {
  requireFreeHandles();
  const ws = createRequire(import.meta.url)('ws') as typeof import('ws');
  return new ws.WebSocketServer(options);
}

export function openChannel(server: Server, options: ChannelOptions) {
  const { path, longestFrame, admits, connected } = options;
  const channels = channelsOf(server);
  let endpoint: WebSocketServer | undefined;
  channels.set(path, (request, socket, head) => {
    if (!admits(request)) {
      socket.destroy();
      return;
    }
    try {
      endpoint ??= createEndpoint({
        noServer: true,
        maxPayload: longestFrame,
        perMessageDeflate: false,
        maxFragments: MOST_PARTS,
        maxBufferedChunks: MOST_PARTS,
      });
    } catch (error) {
      // Nothing else catches it, and the process would end. The page connects again.
      note(`No connection to ${path}:`, error);
      socket.destroy();
      return;
    }
    endpoint.handleUpgrade(request, socket, head, (connection) => {
      // A close follows every error, and the channel clears up after that.
      connection.on('error', () => undefined);
      endWhenSilent(connection);
      endWhenFlooding(connection);
      connected(connection);
    });
  });
  return {
    /** Refuses new connections; completes when every one has ended. */
    async close(reason: string): Promise<void> {
      channels.delete(path);
      if (!endpoint) return;
      const { clients } = endpoint;
      for (const connection of clients) connection.close(1001, reason);
      const farewell = setTimeout(() => {
        for (const connection of clients) connection.terminate();
      }, FAREWELL_MS);
      await new Promise((resolve) => endpoint?.close(resolve));
      clearTimeout(farewell);
    },
  };
}

/** The JSON value of a frame; undefined when it holds none. */
export function frameJson(data: RawData, isBinary: boolean): unknown {
  if (isBinary || !Buffer.isBuffer(data)) return undefined;
  return parseJson(data.toString('utf8'));
}

/** Sends a frame to a connection that is still open and read from. */
export function send(socket: WebSocket, frame: object): void {
  if (socket.readyState !== socket.OPEN || socket.bufferedAmount > MOST_UNREAD_BYTES) return;
  socket.send(JSON.stringify(frame));
}
