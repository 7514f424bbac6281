// The node is one event loop: while it works for one person, everybody else waits. Anybody can ask for so much at
// once that nobody else gets anything done. So each person's requests take turns: one is served, and then the
// others have the node for as long as that took. Only who has asked for much lately has to wait for that.
//
// All who call without a session are one person here. Their short requests, such as a sign-in, need no turn. After
// a long one the others have four times as long.
//
// No request holds its turn for good, whatever it waits for, so it may wait for a lock in its turn. The other way
// round, what waits for a turn while it holds a lock would keep others from that lock. Reading a body waits for a
// turn, so it comes before any lock.

import type { IncomingMessage, ServerResponse } from 'node:http';
import { performance } from 'node:perf_hooks';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { aborted, createQueueLock } from './queue-lock.js';
import { refusal } from './refusal.js';

/** So much work is done for a person before the others have their turn. A page that opens takes less. */
export const AHEAD_MS = 500;
/** How long each turn lasts at most, whether it is a person's or that of the others. */
const LONGEST_MS = 100;
/** How often a turn is looked at, to see whether its request only waits. */
const LOOK_MS = 25;
/** What a request costs before and after its turn. */
const LEAST_MS = 1;

/** No page sends more without a session. */
export const SHORT_BYTES = 2048;
/** Each keeps its body in memory. */
export const MOST_STRANGERS = 20;

/** Who sent a request. */
interface Sender {
  /** The user's id; empty without a session. */
  readonly person: string;
  readonly response: ServerResponse;
}

interface Turn extends Sender {
  /** Ends the turn; missing while the request has none. */
  end?: (() => void) | undefined;
}

const turnOf = new WeakMap<Readable, Turn>();
const ofPerson = createQueueLock();
const ofSession = createQueueLock();
/** When the others will have had the node for as long as each person. */
const evenAt = new Map<string, number>();
let strangers = 0;

/** Lets the others have the node for as long as it has worked for a person. */
function charge(person: string, work: number): void {
  const now = performance.now();
  const pause = Math.max(work, LEAST_MS) * (person ? 1 : 4);
  const even = Math.max(evenAt.get(person) ?? 0, now - work) + work + pause;
  evenAt.set(person, Math.min(even, now + AHEAD_MS + LONGEST_MS));
}

/**
 * Runs a turn until its request ends it, or only waits for the disk, a model or a lock. Completes with how long the
 * node has worked meanwhile.
 *
 * Some of that work was for others. To ask Node.js whom it works for would slow down every promise, and matters
 * little: on a node that is idle half of the time, nobody has to wait for what others have asked for.
 */
async function runTurn(begun: (end: () => void) => void): Promise<number> {
  const start = performance.eventLoopUtilization();
  let watch: NodeJS.Timeout | undefined;
  await new Promise<void>((end) => {
    watch = setInterval(() => {
      const { active, idle } = performance.eventLoopUtilization(start);
      // On a busy node, nobody can tell whether it waits.
      if (idle > active || idle + active > LONGEST_MS) end();
    }, LOOK_MS);
    begun(end);
  });
  clearInterval(watch);
  return performance.eventLoopUtilization(start).active;
}

/** Completes when a request's turn has come, with the function that ends it. */
const begin = ({ person, response }: Sender): Promise<() => void> =>
  new Promise((begun, giveUp) => {
    const take = async (): Promise<void> => {
      const pause = (evenAt.get(person) ?? 0) - AHEAD_MS - performance.now();
      if (pause > 0) await sleep(pause);
      if (response.closed) throw aborted();
      charge(person, await runTurn(begun));
    };
    // Of each session only one request waits for the person's turn. Otherwise whoever has stolen a phone could keep
    // its owner from a new password. A person's private workers have no session, and count as one.
    const session = person && `${person} ${response.req.headers.authorization}`;
    ofSession(session, () => ofPerson(person, take, response), response).catch(giveUp);
  });

async function beginForStranger(sender: Sender): Promise<() => void> {
  if (strangers >= MOST_STRANGERS) throw refusal(503, 'Too many requests. Try again later.');
  strangers += 1;
  try {
    return await begin(sender);
  } finally {
    strangers -= 1;
  }
}

export async function serveInTurn(sender: Sender, serve: () => Promise<void>): Promise<void> {
  const turn: Turn = { ...sender };
  turnOf.set(sender.response.req, turn);
  try {
    if (turn.person) turn.end = await begin(turn);
    await serve();
  } finally {
    turn.end?.();
  }
}

/**
 * Receives a request's body. Its sender decides how long that takes, so others have their turns meanwhile, and
 * what is done with the body waits for one of its own.
 */
export async function receiveBetweenTurns<Body>(
  request: Readable & Pick<Partial<IncomingMessage>, 'complete'>,
  receive: () => Promise<Body>,
  lengthOf: (body: Body) => number,
): Promise<Body> {
  const turn = turnOf.get(request);
  if (!turn) return receive();
  if (!request.complete) {
    turn.end?.();
    turn.end = undefined;
  }
  const body = await receive();
  if (turn.person) turn.end ??= await begin(turn);
  else if (lengthOf(body) > SHORT_BYTES) turn.end = await beginForStranger(turn);
  return body;
}
