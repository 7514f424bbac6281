import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { startTestNode } from '../../support/node.js';
import { sharedBrowser } from '../support/browser.js';
import { openWorkspacePage } from '../support/workspace-page.js';

const browser = await sharedBrowser();

test('a device writes only the messages that are new, and windows of any version share them', async (t) => {
  const { address } = await startTestNode(t);
  const { page: first } = await openWorkspacePage(browser, address);
  t.after(() => first.context().close());
  const second = await first.context().newPage();
  await second.goto(address);
  const [orgId, userId] = [randomUUID(), randomUUID()];

  /**
   * Does something to the list of messages in a window. Completes with what is stored then, and with how
   * many messages have been written.
   */
  const inWindow = (page: typeof first, action: string, ...ids: readonly string[]) =>
    page.evaluate(
      async ([path, orgId, userId, action, ids]) => {
        const { messengerCache } = (await import(
          path
        )) as typeof import('../../../public/messenger/messenger-storage.js');
        const scope = messengerCache.scope(orgId, userId);
        const record = (id: string) => ({ payload: { id } }) as never;
        let written = 0;
        const { put } = IDBObjectStore.prototype;
        IDBObjectStore.prototype.put = function watched(entry: { readonly key: string }, ...more) {
          if (entry.key.startsWith(`messages:${scope}`)) written += 1;
          return put.call(this, entry, ...more);
        };
        if (action === 'write as before')
          await messengerCache.put(`messages:${scope}`, ids.map(record));
        if (action === 'add') {
          await messengerCache.update(scope, ['messages'], ({ messages }) => ({
            messages: [...messages, ...ids.map(record)],
          }));
        }
        if (action === 'refuse') {
          await messengerCache.update(scope, ['messages'], ({ messages }) => ({
            messages: messages.map((message) =>
              ids.includes(message.payload.id) ? { ...message, refusal: 'too old' } : message,
            ),
          }));
        }
        if (action === 'fail') {
          const full = () => {
            throw new Error('The device is full');
          };
          await messengerCache.update(scope, ['messages'], full).catch(() => undefined);
        }
        IDBObjectStore.prototype.put = put;
        const { messages } = await messengerCache.read(scope, ['messages']);
        const shown = messages.map(({ payload, refusal }) => payload.id + (refusal ? '!' : ''));
        return `${shown.join(' ')}, ${written} written`;
      },
      [`${address}/messenger/messenger-storage.js`, orgId, userId, action, ids] as const,
    );

  await inWindow(first, 'write as before', 'a', 'b');
  assert.equal(await inWindow(first, 'look'), 'a b, 0 written');
  assert.equal(await inWindow(second, 'add', 'c'), 'a b c, 3 written');

  // Somebody clears the browser's data while the windows are open.
  const clearing = await first.context().newCDPSession(first);
  await clearing.send('Storage.clearDataForOrigin', { origin: address, storageTypes: 'indexeddb' });
  assert.equal(await inWindow(second, 'add', 'd'), 'd, 1 written');
  assert.equal(await inWindow(first, 'add', 'e'), 'd e, 1 written');

  assert.equal(await inWindow(second, 'refuse', 'd'), 'd! e, 1 written');
  assert.equal(await inWindow(first, 'add', 'f'), 'd! e f, 1 written');
  await inWindow(second, 'write as before', 'f', 'g');
  assert.equal(await inWindow(second, 'look'), 'd! e f g, 0 written');
  await inWindow(first, 'fail');
  assert.equal(await inWindow(first, 'add', 'h'), 'd! e f g h, 2 written');
  assert.equal(await inWindow(second, 'look'), 'd! e f g h, 0 written');
});
