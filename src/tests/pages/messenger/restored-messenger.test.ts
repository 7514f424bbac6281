import assert from 'node:assert/strict';
import { readFile, writeFile } from 'node:fs/promises';
import { type TestContext, test } from 'node:test';
import type { RosterDevice, StoredMessage } from '../../../public/messenger/message-format.js';
import { until } from '../../support/until.js';
import { sharedBrowser } from '../support/browser.js';
import { EMPTY_OUTBOX, startMessengerClub } from '../support/messenger-club.js';
import { goTo, type messengerIn } from '../support/messenger-window.js';

type Messenger = ReturnType<typeof messengerIn>;

const browser = await sharedBrowser();
const startClub = (t: TestContext) => startMessengerClub(t, browser);

const storedIn = async (file: string): Promise<readonly StoredMessage[]> =>
  (JSON.parse(await readFile(file, 'utf8')) as { messages: readonly StoredMessage[] }).messages;

/** An entry of the device's own storage. */
const cached = ({ page }: Messenger, key: string): Promise<unknown> =>
  page.evaluate(async (key) => {
    const { messengerCache } = (await import(
      `${location.origin}/messenger/messenger-storage.js`
    )) as typeof import('../../../public/messenger/messenger-storage.js');
    return messengerCache.get(key);
  }, key);

test('messages that a restore took from the relay reach their readers once, however often', async (t) => {
  const { file, open, stored, ada, ben } = await startClub(t);
  const [adas, bens] = [await open(ada), await open(ben)];
  await adas.startChat(ben);
  await adas.send('Before');
  await bens.openChat(ada);
  await bens.shows('Before');
  const backup = await readFile(file);
  await adas.send('Known');
  await bens.shows('Known');
  await bens.page.context().setOffline(true);
  await adas.send('The alarm code is 4711');
  await adas.shows(EMPTY_OUTBOX);

  for (let restore = 0; restore < 2; restore += 1) {
    await writeFile(file, backup);
    await adas.press('Refresh inbox');
    await until(async () => (await stored()) === 3);
  }
  await bens.page.context().setOffline(false);
  await bens.shows('The alarm code is 4711');
  assert.deepEqual(await bens.texts(), ['Before', 'Known', 'The alarm code is 4711']);
});

test('a lost message waits for its reader’s device, but is never sealed for a new one', async (t) => {
  const { file, open, enrol, writer, stored, ada, ben, cem } = await startClub(t);
  const adas = await open(ada);
  await writer(cem, ada);
  const backup = await readFile(file);
  const bens = await open(ben);
  await adas.startChat(cem);
  await adas.send('For Cem');
  await adas.startChat(ben);
  await adas.send('For Ben');
  await adas.shows(EMPTY_OUTBOX);
  await bens.page.context().setOffline(true);
  await writeFile(file, backup);
  await enrol(cem);

  await adas.press('Refresh inbox');
  await adas.openChat(cem);
  await adas.shows('Not delivered: the node lost this message');
  await adas.shows('somebody in this chat has a new device since');
  await adas.openChat(ben);
  await adas.page.locator('.chat-queued').waitFor({ state: 'attached' });
  assert.equal(await stored(), 0);

  // The device registers again when its owner comes back.
  await bens.page.context().setOffline(false);
  await bens.shows('Connected to encrypted inbox');
  await adas.press('Refresh inbox');
  await bens.openChat(ada);
  await bens.shows('For Ben');
  await adas.page.locator('.chat-queued').waitFor({ state: 'detached' });
  assert.equal(await stored(), 1);
});

test('a message is not lost with a backup that ends just where its sender has read', async (t) => {
  const { file, open, writer, stored, ada, ben } = await startClub(t);
  const adas = await open(ada);
  await (await writer(ben, ada))('When do we meet?');
  await adas.openChat(ben);
  await adas.shows('When do we meet?');
  const backup = await readFile(file);
  // Somebody writes, and puts the phone away at once.
  await adas.page.route('**/messenger/inbox*', (route) => route.abort());
  await adas.send('At six');
  await until(async () => (await stored()) === 2);
  await adas.shows(EMPTY_OUTBOX);
  await writeFile(file, backup);
  await adas.page.unrouteAll();
  await adas.press('Refresh inbox');
  await until(async () => (await stored()) === 2);
});

test('a device that the restored relay doesn’t know enrols again, whatever its page shows', async (t) => {
  const { node, orgId, file, open, writer, ada, ben, cem } = await startClub(t);
  await open(ada);
  const write = await writer(cem, ada);
  const backup = await readFile(file);
  const bens = await open(ben);
  await write('Hello');
  await until(async () => (await cached(bens, `cursor:${orgId}:${ben.id}`)) === 1);
  await goTo(bens.page, 'tasks');
  await writeFile(file, backup);
  await write('Is anybody there?');
  await until(async () => {
    const { devices } = await node.call('GET', `/api/orgs/${orgId}/messenger`, cem.token);
    return (devices as readonly RosterDevice[]).some(({ userId }) => userId === ben.id);
  });
});

test('what somebody took out of a full relay stays out', async (t) => {
  const { orgId, file, open, writer, ada, ben } = await startClub(t);
  const adas = await open(ada);
  const scope = `${orgId}:${ada.id}`;
  const readUpTo = async (count: number): Promise<void> => {
    await adas.press('Refresh inbox');
    await until(async () => (await cached(adas, `cursor:${scope}`)) === count);
  };
  const write = await writer(ben, ada);
  await adas.startChat(ben);
  await adas.send('Old');
  await adas.shows(EMPTY_OUTBOX);
  await write('Newer');
  await readUpTo(2);

  const all = await storedIn(file);
  const keep = async (messages: readonly StoredMessage[]): Promise<void> => {
    const whole = JSON.parse(await readFile(file, 'utf8')) as object;
    await writeFile(file, JSON.stringify({ ...whole, messages }));
    await readUpTo(messages.length);
    assert.deepEqual(await cached(adas, `lost:${scope}`), []);
  };
  await keep(all.slice(1));
  await keep(Array.from({ length: 2100 }, () => all[0] as StoredMessage));
  await keep([]);
});

test('messages bear the relay’s time, whatever the device’s clock says', async (t) => {
  const { file, open, writer, stored, ada, ben } = await startClub(t);
  const minutes = (count: number): number => Date.now() + count * 60_000;
  const write = await writer(ben, ada);
  const adas = await open(ada, {
    prepare: (page) => page.clock.install({ time: minutes(-180) }),
  });
  const { page } = adas;
  await write('Who can bring the trailer?');
  await adas.openChat(ben);
  await adas.send('I can');
  await adas.shows(EMPTY_OUTBOX);
  assert.deepEqual(await adas.texts(), ['Who can bring the trailer?', 'I can']);
  // Somebody corrects it.
  await page.clock.setSystemTime(minutes(0));
  await adas.send('At six');
  await adas.shows(EMPTY_OUTBOX);

  // Now it is fast, and the page has no answer yet from which it could learn that.
  await page.route('**/api/orgs/*/messenger/**', (route) => route.abort());
  await page.clock.install({ time: minutes(10) });
  await page.reload();
  await goTo(page, 'messenger');
  await page.locator('[data-messenger-thread]').click();
  await adas.send('Or at seven');
  await page.unrouteAll();
  await adas.press('Refresh inbox');
  await until(async () => (await stored()) === 4);
  await adas.shows(EMPTY_OUTBOX);
  assert.equal(await page.getByText('Not delivered').count(), 0);
  for (const { payload, serverReceivedAt } of await storedIn(file)) {
    const difference = Date.parse(serverReceivedAt) - Date.parse(payload.createdAt);
    assert(Math.abs(difference) < 60_000, `${difference} ms`);
  }
});
