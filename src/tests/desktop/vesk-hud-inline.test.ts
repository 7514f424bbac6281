import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createChannels } from '../../desktop/channels.js';
import {
  installWoventVeskWindow,
  verifyVeskLinkedMembership,
} from '../../desktop/vesk-hud-inline.js';
import { fakeWindow, HUD_PAGE, ROOT_PAGE, serve, TOKEN } from '../support/desktop.js';

const [club, choir] = [randomUUID(), randomUUID()];
const BENS_TOKEN = 'c'.repeat(43);
const link = { token: TOKEN, organizationId: club };

function openShell() {
  const [channels, main] = [createChannels(), fakeWindow()];
  const huds: ReturnType<typeof fakeWindow>[] = [];
  const counts = { checks: 0, closings: 0 };
  const manager = installWoventVeskWindow({
    channels,
    windows: {
      async open() {
        await setImmediate();
        const hud = fakeWindow();
        huds.push(hud);
        return hud.window;
      },
    },
    getMainWindow: () => main.window,
    wakeAudio: async () => Uint8Array.of(1),
    async check({ token, organizationId }) {
      counts.checks += 1;
      if (organizationId !== club && organizationId !== choir) throw new Error('No member');
      return { userId: token === BENS_TOKEN ? 'ben' : 'ann', organizationId, organizationName: '' };
    },
    onHudClosed: async () => ++counts.closings,
  });
  return {
    channels,
    main,
    huds,
    counts,
    manager,
    fromMain: (name: string, argument?: unknown) =>
      channels.answer(`vesk-hud:${name}`, main.at(ROOT_PAGE), argument),
    fromHud: (name: string, argument?: unknown) =>
      channels.answer(`vesk-hud:${name}`, (huds.at(-1) ?? main).at(HUD_PAGE), argument),
  };
}

test('the membership check takes only a member whose password is their own', async (t) => {
  const account = { user: { id: 'ann' }, organizations: [{ id: club, name: 'Club' }] };
  let reply: readonly [number, unknown] = [200, account];
  const port = await serve(t, ({ headers }, response) => {
    const [status, body] = headers.authorization === `Bearer ${TOKEN}` ? reply : [401, {}];
    response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  assert.deepEqual(await verifyVeskLinkedMembership({ ...link, port }), {
    userId: 'ann',
    organizationId: club,
    organizationName: 'Club',
  });
  for (const [changed, body, message] of [
    [{ token: `${TOKEN}\r\nx: y` }, account, /valid authenticated account/],
    [{ organizationId: 'club' }, account, /valid authenticated account/],
    [{ token: 'b'.repeat(43) }, account, /Sign in again/],
    [{ organizationId: choir }, account, /not a member/],
    [{}, '<p>', /membership check failed/],
    [{}, { ...account, user: { mustChangePassword: true } }, /first-login password change/],
    [{}, { ...account, more: 'x'.repeat(12_000) }, /too large/],
  ] as const) {
    reply = [200, body];
    await assert.rejects(verifyVeskLinkedMembership({ ...link, ...changed, port }), message);
  }
});

test('a member of hundreds of organizations can open the window', async (t) => {
  const organizations = Array.from({ length: 300 }, (_, index) => ({
    id: index === 299 ? club : randomUUID(),
    name: `Club ${index}`,
    secret: 'x'.repeat(43),
  }));
  const account = JSON.stringify({ user: { id: 'ann' }, organizations });
  const port = await serve(t, (_request, response) => response.end(account));
  const [channels, main, hud] = [createChannels(), fakeWindow(), fakeWindow()];
  installWoventVeskWindow({
    channels,
    windows: { open: async () => hud.window },
    getMainWindow: () => main.window,
    wakeAudio: async () => Uint8Array.of(1),
    port,
  });
  const sender = main.at(`http://127.0.0.1:${port}/`);
  assert.deepEqual(await channels.answer('vesk-hud:open', sender, link), {
    opened: true,
    organizationId: club,
    existing: false,
  });
});

test('a double click opens one window and closes it; closing forgets the session', async () => {
  const { main, huds, counts, manager, fromMain, fromHud } = openShell();
  assert.deepEqual(await Promise.all([fromMain('toggle', link), fromMain('toggle', link)]), [
    { opened: true, organizationId: club, existing: false },
    { opened: false, closed: true, organizationId: club },
  ]);
  assert.deepEqual([huds.length, counts.closings], [1, 1]);
  assert.deepEqual(main.pushes, [{ opened: true }, { opened: false }]);
  await assert.rejects(fromHud('session-read'), /access denied/);

  await fromMain('open', link);
  assert.deepEqual(await fromHud('window-close'), { closed: true });
  await Promise.all([fromMain('open', link), manager.close()]);
  assert.deepEqual([manager.getWindow(), counts.closings], [null, 3]);
});

test('an open window takes a new identity only when the node confirms it', async () => {
  const { huds, counts, fromMain, fromHud } = openShell();
  const identity = () => Promise.all([fromHud('session-read'), fromHud('selected-org')]);
  await fromMain('open', link);
  const other = { token: 'b'.repeat(43), organizationId: choir };
  for (const request of [{ ...other, userId: 'ann' }, null, [TOKEN]]) {
    await assert.rejects(fromMain('open', request), /Invalid VESK session link/);
  }
  assert.equal(counts.checks, 1);
  await assert.rejects(fromMain('open', { ...other, organizationId: randomUUID() }), /No member/);
  assert.deepEqual(await identity(), [TOKEN, club]);

  assert.deepEqual(await fromMain('open', other), {
    opened: true,
    organizationId: choir,
    existing: true,
  });
  assert.deepEqual(
    huds.map(({ loads }) => loads),
    [[HUD_PAGE, HUD_PAGE]],
  );
  assert.deepEqual(await identity(), [other.token, choir]);
  await assert.rejects(fromHud('session-save', BENS_TOKEN), /Cross-account/);
  assert.equal(((await fromHud('session-save', other.token)) as { stored: boolean }).stored, false);

  assert.deepEqual(await fromHud('approved-wake'), Uint8Array.of(1));
  await fromHud('session-clear');
  assert.deepEqual(await identity(), [null, null]);
  await assert.rejects(fromHud('approved-wake'), /requires an authenticated organization/);

  // After that sign-out the same member may sign in there again, and nobody else.
  await assert.rejects(fromHud('session-save', BENS_TOKEN), /Cross-account/);
  assert.deepEqual(await identity(), [null, null]);
  const again = 'd'.repeat(43);
  await fromHud('session-save', again);
  assert.deepEqual(await identity(), [again, choir]);
});

test('each channel answers its own window at its own address', async () => {
  const { channels, main, huds, fromMain } = openShell();
  await fromMain('open', link);
  const [hud = main] = huds;
  for (const sender of [
    hud.at(HUD_PAGE),
    main.at(ROOT_PAGE, false),
    main.at('https://example.org/'),
  ]) {
    for (const name of ['open', 'toggle']) {
      await assert.rejects(
        channels.answer(`vesk-hud:${name}`, sender, link),
        /^Error: Only Wovent/,
      );
    }
  }
  for (const sender of [main.at(HUD_PAGE), hud.at(HUD_PAGE, false), hud.at(`${HUD_PAGE}#x`)]) {
    for (const name of [
      'window-close',
      'approved-wake',
      'session-read',
      'selected-org',
      'session-save',
      'session-clear',
    ]) {
      await assert.rejects(channels.answer(`vesk-hud:${name}`, sender, TOKEN), /VESK/);
    }
  }
});
