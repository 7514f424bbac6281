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
import type { Readable } from 'node:stream';
import { aborted, createQueueLock } from './queue-lock.js';
import { refusal } from './refusal.js';
import { leaveOut, measure, type Work, workedFor } from './work-time.js';

/**
 * So much work is done for a person before the others have their turn. A page that opens takes less. It is also how
 * long that turn lasts at most.
 */
export const AHEAD_MS = 100;
/**
 * How often a request in its turn is looked at. Where the node did nothing for it since the last look, it only waits:
 * for its sender, the disk, a model or a lock. The next may begin, since it may be the one that stops what the first
 * waits for.
 */
const LOOK_MS = 5;

/** No page sends more without a session. */
export const SHORT_BYTES = 2048;
const STRANGERS_PAUSE = 4;
/** What a request costs before and after its turn. */
const LEAST_MS = 1;
/** Each keeps its body in memory. */
export const MOST_STRANGERS = 20;

/** Who sent a request. */
interface Sender {
  /** The user's id; empty without a session. */
  readonly person: string;
  readonly response: ServerResponse;
}

interface Turn extends Sender, Work {
  /** How much of the work has been followed by a turn of the others, or will be. */
  settled: number;
  /** Ends the turn; missing while the request has none. */
  end?: (() => void) | undefined;
}

const turns = new WeakMap<Readable, Turn>();
const ofPerson = createQueueLock();
const ofSession = createQueueLock();
/** When the others will have had their turn for all that was done for a person. */
const evenAt = new Map<string, number>();
let strangers = 0;

/** For how long the others have the node now that it has worked for somebody. */
function settle(turn: Turn): number {
  const now = performance.now();
  const total = workedFor(turn);
  const worked = total - turn.settled;
  turn.settled = total;
  const { person } = turn;
  // What was owed before didn't get less meanwhile.
  const former = Math.max((evenAt.get(person) ?? 0) + worked, now);
  const owed = Math.max(worked, LEAST_MS) * (person ? 1 : STRANGERS_PAUSE);
  const even = Math.min(former + owed, now + 2 * AHEAD_MS);
  evenAt.set(person, even);
  return even - now - AHEAD_MS;
}

/** Completes when a request's turn has come, with the function that ends it. */
const begin = (turn: Turn): Promise<() => void> =>
  new Promise((begun, giveUp) => {
    const { person, response } = turn;
    const take = async (): Promise<void> => {
      if (response.closed) throw aborted();
      await new Promise<void>((next) => {
        let before: number | undefined;
        const end = (): void => {
          clearInterval(watch);
          const pause = settle(turn);
          if (pause > 0) setTimeout(next, pause);
          else next();
        };
        const look = (): void => {
          // Between two looks the node takes up whatever is ready, also on a busy day.
          if (turn.worked === before) end();
          before = turn.worked;
        };
        const watch = leaveOut(() => setInterval(look, LOOK_MS));
        begun(end);
      });
    };
    // Of each session only one request waits for the person's turn. Otherwise whoever has stolen a phone could keep
    // its owner from a new password.
    const session = person && (response.req.headers.authorization ?? '');
    ofSession(session, () => ofPerson(person, take, response), response).catch(giveUp);
  });

async function beginForStranger(turn: Turn): Promise<() => void> {
  if (strangers >= MOST_STRANGERS) throw refusal(503, 'Too many requests. Try again later.');
  strangers += 1;
  try {
    return await begin(turn);
  } finally {
    strangers -= 1;
  }
}

/** Serves a request in its sender's turn. */
export async function serveInTurn(sender: Sender, serve: () => Promise<void>): Promise<void> {
  const turn: Turn = { ...sender, worked: 0, settled: 0 };
  turns.set(sender.response.req, turn);
  try {
    if (turn.person) turn.end = await begin(turn);
    await measure(turn, serve);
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
  const turn = turns.get(request);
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
