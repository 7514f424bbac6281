import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { roomProof } from '../../../node-runtime/common/envelopes.js';
import {
  ask,
  ORGANIZATION,
  type RelayNode,
  sealedTask,
  startRelayNode,
  tokenOf,
} from '../../support/relay-node.js';
import { launchBrowser } from '../support/browser.js';

const key = randomBytes(32);
const proof = roomProof(key);
let browser: Browser;
let root: string;
let node: RelayNode;

before(async () => {
  browser = await launchBrowser();
  root = await mkdtemp(join(tmpdir(), 'wovent-pages-'));
  node = await startRelayNode(root, () => key);
});
after(async () => {
  await browser.close();
  await node.close();
  await rm(root, { recursive: true });
});

/** What a device has heard, in the page's own memory. */
interface Device {
  statuses: string[];
  received: string[];
  changes: number;
  modules: readonly [
    typeof import('../../../public/workspace/device-channel-client.js'),
    typeof import('../../../public/workspace/realtime-client.js'),
    typeof import('../../../public/log/crypto.js'),
  ];
}

declare global {
  interface Window {
    device: Device;
  }
}

/** A browser profile of its own, with the page's modules at hand. */
async function openDevice(): Promise<Page> {
  const page = await (await browser.newContext()).newPage();
  await page.goto(`${node.address}/organizations.json`);
  await page.evaluate(async () => {
    const names = ['workspace/device-channel-client', 'workspace/realtime-client', 'log/crypto'];
    const modules = await Promise.all(names.map((name) => import(`/${name}.js`)));
    window.device = {
      statuses: [],
      received: [],
      changes: 0,
      modules: modules as unknown as Device['modules'],
    };
  });
  return page;
}

const joinOthers = (page: Page): Promise<void> =>
  page.evaluate(
    async ([orgId, token, secret]) => {
      const { device } = window;
      const [{ ensureNodeTransfer }, , { getWorkspaceKey }] = device.modules;
      ensureNodeTransfer({
        orgId,
        token,
        workspaceKey: await getWorkspaceKey(secret),
        onTransfer: (envelopes) => {
          device.received.push(...envelopes.map(({ id }) => id));
        },
        onStatus: (text) => device.statuses.push(text),
      });
    },
    [ORGANIZATION, tokenOf('anna'), key.toString('base64url')] as const,
  );

const broadcast = (page: Page, envelopes: readonly ReturnType<typeof sealedTask>[]) =>
  page.evaluate((list) => window.device.modules[0].broadcastNodeChanges(list), envelopes);

const hears = (page: Page, count: number) =>
  page.waitForFunction((count) => window.device.received.length >= count, count);

const statuses = (page: Page): Promise<string[]> => page.evaluate(() => window.device.statuses);

test('sixty edits made at once on one device reach two others directly', async () => {
  const devices = await Promise.all([openDevice(), openDevice(), openDevice()]);
  const [sender, ...others] = devices;
  for (const [index, device] of devices.entries()) {
    await joinOthers(device);
    while (node.transfer.activeDevices <= index) await device.waitForTimeout(10);
  }
  const edits = Array.from({ length: 60 }, () => sealedTask(key, 'Count the chairs'));
  const tooLong = sealedTask(key, 'x'.repeat(30_000));
  await Promise.all([
    broadcast(sender, [...edits.slice(0, 39), tooLong]),
    broadcast(sender, edits.slice(39)),
  ]);
  for (const other of others) {
    await hears(other, 60);
    assert.deepEqual(
      await other.evaluate(() => window.device.received),
      edits.map(({ id }) => id),
    );
  }
  assert.deepEqual(await statuses(sender), ['Dedicated Node connected']);

  // A device that comes back is heard again.
  await sender.evaluate(() => window.device.modules[0].closeNodeTransfer());
  while (node.transfer.activeDevices > 2) await sender.waitForTimeout(10);
  await joinOthers(sender);
  await sender.waitForFunction(() => window.device.statuses.length === 2);
  await broadcast(sender, [sealedTask(key, 'One more')]);
  await Promise.all(others.map((other) => hears(other, 61)));
  for (const other of others) {
    assert.deepEqual(await statuses(other), ['Dedicated Node connected']);
  }
});

test('a page hears of changes, and says when it no longer does', async () => {
  node.members.set('bea', 'editor');
  const push = () =>
    ask(node.address, proof, { member: 'bea', body: { messages: [sealedTask(key, 'Change')] } });
  await push();
  const page = await openDevice();
  const subscribe = () =>
    page.evaluate(
      ([id, proof, token]) => {
        const { device } = window;
        device.modules[1].ensureRealtime({
          id,
          proof,
          token,
          onChange: () => {
            device.changes += 1;
          },
          onStatus: (text) => device.statuses.push(text),
        });
      },
      [ORGANIZATION, proof, tokenOf('anna')] as const,
    );
  const heard = (count: number) =>
    page.waitForFunction((count) => window.device.statuses.length === count, count);

  // Every sync step asks for the subscription, and the page has one.
  await subscribe();
  await subscribe();
  await heard(1);
  await push();
  await page.waitForFunction(() => window.device.changes > 0);
  await page.evaluate(() => window.device.modules[1].closeRealtime());
  await subscribe();
  await heard(2);
  node.members.delete('anna');
  await push();
  await heard(3);
  assert.deepEqual(await page.evaluate(() => [window.device.changes, window.device.statuses]), [
    1,
    ['Realtime connected', 'Realtime connected', 'Realtime disconnected · periodic sync active'],
  ]);
});
