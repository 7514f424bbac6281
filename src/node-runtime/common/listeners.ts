// Whether a program listens on this machine. It is how the offline tools notice a running node.

import { connect } from 'node:net';
import { join } from 'node:path';
import { OWNER_FOLDER, readTextFile, replaceFile } from './files.js';

/** Where a node listens by default, and where the desktop program runs its own. */
export const USUAL_PORTS = [4173, 4177];

/** The protocol that a node names in its health reply, by which it is recognized. */
export const NODE_PROTOCOL = 'workspace-encrypted-relay-v1';

const noteOf = (root: string): string => join(root, OWNER_FOLDER, 'listening-port');

/** The port that was noted last, or null. The note may be older than the latest start. */
export async function notedPort(root: string): Promise<number | null> {
  const noted = await readTextFile(noteOf(root));
  return noted === null ? null : Number(noted);
}

/**
 * Notes the node's port in the data root, unless it is a usual one, which everybody checks anyway. What is
 * noted already is not written again, so that a node on a full disk can start and be read.
 */
export async function notePort(root: string, port: number): Promise<void> {
  if (!(port > 0) || USUAL_PORTS.includes(port) || (await notedPort(root)) === port) return;
  await replaceFile(noteOf(root), String(port));
}

const PATIENCE = 500;
/** Long enough for a program that has been idle and answers slowly. */
const ANSWER_PATIENCE = 2000;
const LONGEST_REPLY = 10_000;
/** Depending on the system, a node that is told to listen on `localhost` uses one or the other. */
const LOOPBACK = ['127.0.0.1', '::1'];

/** Whether a program listens at an address. One that is too busy to answer counts as well. */
const answers = (port: number, host: string): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect({ port, host, timeout: PATIENCE });
    const answer = (isTaken: boolean): void => {
      socket.destroy();
      resolve(isTaken);
    };
    socket.on('connect', () => answer(true));
    // On a busy machine the answer may have arrived already and wait to be read, so it gets one
    // more turn.
    socket.on('timeout', () => setImmediate(() => answer(true)));
    socket.on('error', () => answer(false));
  });

/** Whether something listens on a port of this machine's own addresses. */
export const hasListener = async (port: number): Promise<boolean> =>
  (await Promise.all(LOOPBACK.map((host) => answers(port, host)))).includes(true);

/** What a listener says when it is asked for its health, and null when there is none. */
const healthOf = (port: number, host: string, patience: number): Promise<string | null> =>
  new Promise((resolve) => {
    let reply: string | null = null;
    // In plain bytes, because the other side may speak anything.
    const socket = connect({ port, host }, () => {
      reply = '';
      socket.write(`GET /api/health HTTP/1.1\r\nhost: ${host}\r\nconnection: close\r\n\r\n`);
    });
    const timer = setTimeout(() => {
      reply ??= '';
      socket.destroy();
    }, patience);
    socket.setEncoding('latin1').on('data', (part) => {
      reply += String(part);
      if (reply && reply.length > LONGEST_REPLY) socket.destroy();
    });
    socket.on('error', () => undefined);
    socket.on('close', () => {
      clearTimeout(timer);
      resolve(reply);
    });
  });

/**
 * Like `hasListener`, but ignores a program whose answer shows that it is no node. One that doesn't
 * answer counts as a node.
 */
export async function hasNode(port: number, patience = ANSWER_PATIENCE): Promise<boolean> {
  const replies = await Promise.all(LOOPBACK.map((host) => healthOf(port, host, patience)));
  return replies.some((reply) => reply === '' || reply?.includes(NODE_PROTOCOL));
}
