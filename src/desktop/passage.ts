// Between the browser and the node. A node can end while its windows are open. Another user's program that waits for
// the port would then get what the pages send, and could read all that the browser has stored for them. So every
// connection passes through this program, and goes on only to the user's own node.

import { once } from 'node:events';
import { type AddressInfo, createConnection, createServer, type Socket } from 'node:net';
import { randomToken } from '../node-runtime/common/digests.js';
import { CHALLENGE_HEADER, isProofOf, PROOF_HEADER } from '../node-runtime/common/node-proof.js';

const HOST = '127.0.0.1';
/** A node that has just started may have much to do. */
const PROOF_MS = 10_000;
const HEAD_END = '\r\n\r\n';
const LONGEST_HEAD = 8192;
const PROOF = new RegExp(`^${PROOF_HEADER}: (\\S+)`, 'im');

/** The head of the answer to a question that gets no body; incomplete when the connection ends. */
const readHead = (socket: Socket): Promise<string> =>
  new Promise((resolve) => {
    let head = '';
    const finish = (): void => {
      socket.off('data', take).off('close', finish).pause();
      resolve(head);
    };
    const take = (piece: Buffer): void => {
      head += piece.toString('latin1');
      if (head.endsWith(HEAD_END) || head.length > LONGEST_HEAD) finish();
    };
    socket.on('data', take).on('close', finish);
  });

/** Joins a connection of the browser to one at whose other end the user's own node has proven itself. */
async function passOn(page: Socket, dataRoot: string, port: number): Promise<void> {
  const node = createConnection(port, HOST);
  for (const [one, other] of [
    [page, node],
    [node, page],
  ] as const) {
    one.on('error', () => undefined);
    // What has arrived is still handed on.
    one.on('close', () => other.writableEnded || other.destroy());
  }
  node.setTimeout(PROOF_MS, () => node.destroy());
  const challenge = randomToken();
  node.write(
    `HEAD /api/health HTTP/1.1\r\nHost: ${HOST}:${port}\r\n${CHALLENGE_HEADER}: ${challenge}${HEAD_END}`,
  );
  const [, proof = ''] = PROOF.exec(await readHead(node)) ?? [];
  const isOwn = await isProofOf(dataRoot, port, challenge, proof).catch(() => false);
  if (!isOwn) {
    node.destroy();
    return;
  }
  node.setTimeout(0);
  page.pipe(node).pipe(page);
}

/** Opens a port that leads to the user's own node, whenever that runs, and nowhere else. */
export async function openPassage(dataRoot: string, nodePort: number) {
  const pages = new Set<Socket>();
  const server = createServer({ pauseOnConnect: true }, (page) => {
    pages.add(page);
    page.on('close', () => pages.delete(page));
    void passOn(page, dataRoot, nodePort);
  });
  await once(server.listen(0, HOST), 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    close(): void {
      server.close();
      for (const page of pages) page.destroy();
    },
  };
}
