// A club of three people with four devices, and all that goes wrong with devices and nodes: connections that break,
// second windows, killed browsers, a node that is restored from a backup, and new keys. The same numbers give the same
// club, so a session that has failed can be seen again.

import assert from 'node:assert/strict';
import { AsyncLocalStorage } from 'node:async_hooks';
import type { TestContext } from 'node:test';
import type { WorkspaceRoom } from '../../../node-runtime/workspace/workspace-rooms.js';
import { textOf } from '../../../public/common/text.js';
import type { OperationEnvelope } from '../../../public/log/crypto.js';
import { considerEdits, reappliedOf } from '../../../public/workspace/edit-review.js';
import { heldEdits } from '../../../public/workspace/held-edits.js';
import type { ReviewAction } from '../../../public/workspace/organization-key-epoch.js';
import { isEditBy } from '../../../public/workspace/state.js';
import { showMerged } from '../../../public/workspace/versions.js';
import {
  ORGANIZATION,
  type RelayNode,
  rekeyRoom,
  withRelayNode,
} from '../../support/relay-node.js';
import { ANNA, type Device, makeDevice, membershipOf, type Window } from './page-device.js';

/** Gives a number below the limit. */
export type Below = (limit: number) => number;

/** The same numbers for the same seed. */
export function numbersFrom(seed: number): Below {
  let state = seed * 7919 + 13;
  return (limit) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
}

/** Anna has two devices. */
const PEOPLE = [
  ['anna', ANNA],
  ['anna', ANNA],
  ['ben', '0b0b0b0b-1111-4111-8111-111111111111'],
  ['carla', '0c0c0c0c-1111-4111-8111-111111111111'],
] as const;

/** The windows of a browser hear of each other, as pages do. */
export async function deliverNotices({ device, windows }: Place): Promise<void> {
  device.deliverNotices();
  for (const { workspace } of windows) await showMerged(workspace());
}

export interface Place {
  readonly member: string;
  readonly userId: string;
  readonly device: Device;
  /** The open windows. */
  readonly windows: Window[];
}

const bytesFrom = (below: Below, length: number): Buffer =>
  Buffer.from(Array.from({ length }, () => below(256)));

/** Ids and times come from the numbers, too: of two edits that were made at the same time, the greater id counts. */
export function takeChance(t: TestContext, below: Below): void {
  t.mock.method(crypto, 'randomUUID', () => {
    const text = bytesFrom(below, 16).toString('hex');
    return text.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12})$/, '$1-$2-4$3-a$4-$5');
  });
}

/**
 * Lets one request through at a time, once every window that synchronizes waits for an answer. So it doesn't depend on the
 * machine which of them is first.
 */
function takeTurns(t: TestContext, below: Below, answer: typeof fetch) {
  const current = new AsyncLocalStorage<number>();
  const waiting = new Map<number, () => void>();
  let working = 0;

  function next(): void {
    if (waiting.size === 0 || waiting.size < working) return;
    const windows = [...waiting.keys()].sort((one, other) => one - other);
    const chosen = windows[below(windows.length)] ?? 0;
    const go = waiting.get(chosen);
    waiting.delete(chosen);
    go?.();
  }

  t.mock.method(globalThis, 'fetch', async (...call: Parameters<typeof fetch>) => {
    const window = current.getStore();
    if (window !== undefined && !waiting.has(window)) {
      await new Promise<void>((resolve) => {
        waiting.set(window, resolve);
        next();
      });
    }
    return answer(...call);
  });

  return (steps: readonly (() => Promise<unknown>)[]): Promise<unknown> => {
    working += steps.length;
    return Promise.all(
      steps.map((step, window) =>
        current.run(window, step).finally(() => {
          working -= 1;
          next();
        }),
      ),
    );
  };
}

interface Key {
  readonly bytes: Buffer;
  readonly keyEpoch: number;
}

async function openClub(t: TestContext, below: Below, node: RelayNode, keys: Key[]) {
  let time = Date.now();
  /** Of ten requests, so many get lost, or their answers do. */
  let failures = 0;
  /** For a while, the node's disk is full. It still gives out what it has. */
  let isFull = false;
  /** What somebody has sent last. Devices that are online get it from each other before they ask the node. */
  let latest: readonly OperationEnvelope[] = [];
  const { fetch } = globalThis;
  const allTogether = takeTurns(t, below, async (...call) => {
    const fate = below(10);
    isFull = failures > 0 && isFull !== (below(12) === 0);
    if (isFull && call[1]?.method === 'POST') throw new Error('No room');
    if (fate < failures && fate % 2 === 0) throw new Error('Cut off');
    const { status, body, headers } = await fetch(...call);
    if (status === 200 && call[1]?.method === 'POST')
      latest = JSON.parse(textOf(call[1].body)).messages;
    if (fate < failures) throw new Error('The answer is lost');
    // The devices' clocks are right, and the node would tell them another time.
    const type = headers.get('content-type') ?? '';
    return new Response(body, { status, headers: { 'content-type': type } });
  });

  const currentKey = (): Key => keys.at(-1) as Key;
  const membershipAt = ({ member, userId }: Place) => {
    const { bytes, keyEpoch } = currentKey();
    return { member, userId, secret: bytes.toString('base64url'), keyEpoch };
  };
  async function roomNow(): Promise<WorkspaceRoom> {
    const room = await node.rooms.readRoom(ORGANIZATION);
    assert(room);
    return room;
  }

  const places = PEOPLE.map(([member, userId]): Place => {
    node.members.set(member, 'editor');
    const device = makeDevice();
    const ahead = below(3) > 0 ? 0 : (below(600) - 300) * 1000;
    device.time = () => time + ahead;
    return { member, userId, device, windows: [] };
  });

  async function open(place: Place): Promise<void> {
    const window = place.device.open(node.address, membershipAt(place));
    place.windows.push(window);
    await window.store.ready;
  }

  /** Pages learn from a refusal that there is a new key. */
  function learnKey(place: Place): void {
    const membership = membershipAt(place);
    for (const { store, workspace } of place.windows)
      if (workspace().secret !== membership.secret)
        store.useMemberships([membershipOf(membership)], place.userId);
  }

  async function synchronize(some: readonly Place[]): Promise<void> {
    for (const place of some) learnKey(place);
    await allTogether(
      some.flatMap((place) =>
        place.windows.map(
          ({ sync }) =>
            () =>
              sync.syncNow(),
        ),
      ),
    );
    for (const place of some) await deliverNotices(place);
  }

  for (const place of places) await open(place);
  const windows = (): readonly Window[] => places.flatMap((each) => each.windows);
  return {
    places,
    windows,
    synchronize,

    /** The browser is killed, or a second window opens. */
    async reopen(place: Place): Promise<void> {
      if (place.windows.length > 1 || below(2)) {
        place.windows.length = 0;
        place.device.kill();
      }
      await open(place);
    },

    /** A device gets what was sent last from the one that has sent it. */
    async passOn({ windows }: Place): Promise<void> {
      for (const { channels } of windows) await channels.transfer(latest);
    },

    /** Some time goes by. */
    wait(): void {
      time += below(60) * 1000;
    },

    /** Sets how many of ten requests fail from now on. */
    setFailures(count: number): void {
      failures = count;
    },

    /** Everybody synchronizes with a sound connection, until nobody has anything new to say. */
    async meet(): Promise<void> {
      const before = failures;
      failures = 0;
      for (let total = -1, rounds = 0; ; rounds += 1) {
        assert.ok(rounds < 20, 'the devices never stop writing');
        for (const place of places) await synchronize([place]);
        const { length } = (await roomNow()).messages;
        // What a restored node has lost without a trace is missed once all the rest has come.
        const isWhole = windows().every(({ workspace }) => workspace().sent.size <= length);
        if (length === total && isWhole) break;
        total = length;
      }
      failures = before;
    },

    async changeKey(): Promise<void> {
      const { bytes: former, keyEpoch } = currentKey();
      const bytes = bytesFrom(below, 32);
      await rekeyRoom(node, former, bytes);
      keys.push({ bytes, keyEpoch: keyEpoch + 1 });
    },

    /** Makes a backup, and gives the function that restores the node from it. */
    async backUp(): Promise<() => Promise<void>> {
      const [room, key] = [await roomNow(), currentKey()];
      return async () => {
        await node.rooms.writeRoom(ORGANIZATION, room);
        keys.push(key);
      };
    },

    /** A member looks at what was held back at a key change. Tells whether there was anything. */
    async review({ userId }: Place, window: Window, action: ReviewAction): Promise<boolean> {
      const { store, sync, workspace } = window;
      if (heldEdits(workspace()).length === 0 || !(await sync.catchUp())) return false;
      const isOwn = (opId: string): boolean => isEditBy(userId, workspace(), opId);
      const considered = considerEdits(workspace(), heldEdits(workspace()), isOwn);
      if (considered.length === 0) return false;
      const reapplied = action === 'reapply' ? reappliedOf(considered) : [];
      return store.reviewHeldEdits(workspace(), action, reapplied);
    },
  };
}

export type Club = Awaited<ReturnType<typeof openClub>>;

/** Lets a club do something, with a node of its own. */
export async function withClub(
  t: TestContext,
  seed: number,
  work: (club: Club, below: Below) => Promise<void>,
): Promise<void> {
  const below = numbersFrom(seed);
  takeChance(t, numbersFrom(seed + 1));
  const keys: Key[] = [{ bytes: bytesFrom(below, 32), keyEpoch: 1 }];
  await withRelayNode(
    () => (keys.at(-1) as Key).bytes,
    async (node) => work(await openClub(t, below, node, keys), below),
  );
}
