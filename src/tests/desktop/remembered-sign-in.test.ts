import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createChannels } from '../../desktop/channels.js';
import { installCompanionChannels } from '../../desktop/companion-channels.js';
import {
  createDesktopRememberedLogin,
  installWoventDesktopRemember,
} from '../../desktop/desktop-auth-vault.js';
import { createProtectedStore } from '../../desktop/protected-store.js';
import type { DesktopWindow } from '../../desktop/windows.js';
import { fakeWindow, HUD_PAGE, ROOT_PAGE, scratchFolder, TOKEN } from '../support/desktop.js';

const WEEK_MS = 604_800_000;
const email = 'ann@example.org';
const failure = (text: string) => ({
  code: 'WOVENT_SECURE_LOGIN',
  message: `Wovent remembered login: ${text}`,
});

async function openStore(t: TestContext) {
  const system = { secret: null as Uint8Array | null, isLocked: false, writes: 0 };
  const store = createProtectedStore(async () => ({
    async getSecret() {
      if (system.isLocked) throw new Error('locked');
      return system.secret;
    },
    async setSecret(secret) {
      system.secret = secret;
      system.writes += 1;
    },
  }));
  return { system, store, root: join(await scratchFolder(t), 'Wovent') };
}

test('a key is made only on saving, once, and never in place of one that cannot be read', async (t) => {
  const { system, store } = await openStore(t);
  assert.ok(await store.isAvailable());
  await assert.rejects(store.decrypt(Buffer.alloc(40)));
  assert.equal(system.writes, 0);
  const sealed = await Promise.all(['one', 'two'].map((text) => store.encrypt(text)));
  assert.deepEqual(await Promise.all(sealed.map((bytes) => store.decrypt(bytes))), ['one', 'two']);
  for (const fault of [{ isLocked: true }, { isLocked: false, secret: Buffer.from('damaged') }]) {
    Object.assign(system, fault);
    assert.ok(!(await store.isAvailable()));
    await assert.rejects(store.encrypt('three'));
  }
  assert.equal(system.writes, 1);
});

test('a sign-in is remembered, sealed, for seven days or until it is cleared', async (t) => {
  const { store, root } = await openStore(t);
  let time = 1000;
  const login = createDesktopRememberedLogin({ root, store, now: () => time });
  const saved = { remembered: true, email, expiresAt: 1000 + WEEK_MS };
  assert.deepEqual(await login.read(), { remembered: false });
  assert.deepEqual(await login.save({ email: ' Ann@Example.ORG ', token: TOKEN }), saved);
  const { sealed } = JSON.parse(await readFile(login.filename, 'utf8')) as { sealed: string };
  assert.ok(!Buffer.from(sealed, 'base64').includes(TOKEN));
  time += WEEK_MS - 1;
  assert.deepEqual(await login.read(), { ...saved, token: TOKEN });
  time += 1;
  assert.deepEqual(await login.read(), { remembered: false, expired: true, email });
  assert.ok(!existsSync(login.filename));

  await Promise.all([login.save({ email, token: TOKEN }), login.clear()]);
  assert.ok(!existsSync(login.filename));
});

test('what cannot be saved or read is told apart, and the file stays', async (t) => {
  const { system, store, root } = await openStore(t);
  const login = createDesktopRememberedLogin({ root, store });
  await login.save({ email, token: TOKEN });
  const good = await readFile(login.filename, 'utf8');
  for (const details of [
    null,
    { email: 'ann@example', token: TOKEN },
    { email: email.padStart(251, 'a'), token: TOKEN },
    { email, token: `${TOKEN}a` },
  ]) {
    await assert.rejects(login.save(details), failure('Invalid login details'));
  }
  system.isLocked = true;
  await assert.rejects(
    login.save({ email, token: TOKEN }),
    failure('Windows protected storage is unavailable'),
  );
  assert.deepEqual(await login.read(), {
    remembered: false,
    secureStorageUnavailable: true,
    email,
  });
  assert.equal(await readFile(login.filename, 'utf8'), good);

  system.isLocked = false;
  const changed = (fields: object) =>
    JSON.stringify({ ...(JSON.parse(good) as object), ...fields });
  const noToken = (await store.encrypt('{"token":"a","expiresAt":1}')).toString('base64');
  for (const [text, message] of [
    ['{', 'Saved login is unreadable'],
    ['null', 'Invalid saved login'],
    [changed({ schema: 'other' }), 'Invalid saved login'],
    [changed({ sealed: 'A'.repeat(1201) }), 'Invalid saved login'],
    [changed({ sealed: 'A'.repeat(1200) }), 'Protected saved login cannot be decrypted'],
    [changed({ sealed: noToken }), 'Protected saved login cannot be decrypted'],
  ] as const) {
    await writeFile(login.filename, text);
    await assert.rejects(login.read(), failure(message));
    assert.ok(existsSync(login.filename));
  }
});

test("only the main window's own page on the node reaches the remembered sign-in", async (t) => {
  const { store, root } = await openStore(t);
  const [channels, main] = [createChannels(), fakeWindow()];
  let window: DesktopWindow | null = null;
  installWoventDesktopRemember({ channels, store, userData: root, getMainWindow: () => window });
  const load = () => channels.answer('wovent-remember:load', main.at(ROOT_PAGE));
  await assert.rejects(load(), failure('Main window required'));
  window = main.window;
  assert.deepEqual(await load(), { remembered: false });
  for (const [sender, message] of [
    [fakeWindow().at(ROOT_PAGE), 'Main window required'],
    [main.at(ROOT_PAGE, false), 'Main window required'],
    [main.at(''), 'Untrusted frame'],
    [main.at('http://127.0.0.1:41770/'), 'Untrusted renderer'],
    [main.at('http://localhost:4177/'), 'Untrusted renderer'],
  ] as const) {
    for (const operation of ['load', 'save', 'clear']) {
      await assert.rejects(
        channels.answer(`wovent-remember:${operation}`, sender),
        failure(message),
      );
    }
  }
});

test('the companion keeps its session sealed or not at all, for its own page alone', async (t) => {
  const { system, store, root } = await openStore(t);
  const [channels, own] = [createChannels(), fakeWindow()];
  let address: string | null = HUD_PAGE;
  installCompanionChannels({
    channels,
    store,
    userData: root,
    getWindow: () => own.window,
    getAddress: () => address,
    wakeAudio: async () => new Uint8Array(),
  });
  const ask = (name: string, argument?: unknown) =>
    channels.answer(`vesk-hud:session-${name}`, own.at(HUD_PAGE), argument);
  const file = join(root, 'vesk-session.dpapi');

  system.isLocked = true;
  assert.deepEqual(await ask('save', TOKEN), {
    stored: false,
    reason: 'OS encryption unavailable',
  });
  system.isLocked = false;
  assert.equal(await ask('read'), null);
  await assert.rejects(ask('save', 'short'), /Invalid Wovent account session/);
  assert.deepEqual(await ask('save', TOKEN), { stored: true });
  assert.equal(await ask('read'), TOKEN);
  assert.ok(!(await readFile(file)).includes(TOKEN));
  await writeFile(file, TOKEN);
  assert.equal(await ask('read'), null);
  await Promise.all([ask('save', TOKEN), ask('clear')]);
  assert.ok(!existsSync(file));

  for (const sender of [
    own.at(`${HUD_PAGE}?x`),
    own.at(HUD_PAGE, false),
    fakeWindow().at(HUD_PAGE),
  ]) {
    await assert.rejects(channels.answer('vesk-hud:session-read', sender), /action denied/);
  }
  address = null;
  await assert.rejects(ask('read'), /action denied/);
});
