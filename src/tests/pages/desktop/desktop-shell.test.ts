import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readdir, readFile, stat, writeFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { FOLDER_HEADER, folderDigest } from '../../../node-runtime/common/desktop-folders.js';
import { createFile } from '../../../node-runtime/common/files.js';
import { NODE_PROTOCOL } from '../../../node-runtime/common/listeners.js';
import { PASSWORD } from '../../support/accounts.js';
import { endProcesses, installScriptedRecognizer, nodesOn, serve } from '../../support/desktop.js';
import { until } from '../../support/until.js';
import { type Bridged, type Machine, NEEDS_XVFB, openMachine } from '../support/desktop-machine.js';
import { keepNotices, noticed } from '../support/notices.js';

const EMAIL = 'ann@example.org';
const HUD = /vesk-standalone\.html$/;

async function foundOrganization({ base }: Machine): Promise<void> {
  const post = async (path: string, body: object, token = '') => {
    const init = {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    };
    return (await (await fetch(base + path, init)).json()) as { token: string };
  };
  const { token } = await post('/api/auth/register', {
    email: EMAIL,
    password: PASSWORD,
    displayName: 'Ann Example',
  });
  await post('/api/orgs', { name: 'Rowing club' }, token);
}

async function signInAndStay(page: Page): Promise<void> {
  await page.locator('#signInEmail').fill(EMAIL);
  await page.locator('#signInPassword').fill(PASSWORD);
  await page.getByLabel('Keep me signed in securely on this device').check();
  await page.getByRole('button', { name: 'Continue securely' }).click();
  await page.locator('#accountButton').getByText('Ann Example').waitFor();
}

/** The files below a folder that hold one of the texts, in either of the browser's encodings. */
async function filesWith(folder: string, ...texts: readonly string[]): Promise<string[]> {
  const forms = texts.flatMap((text) => [Buffer.from(text), Buffer.from(text, 'utf16le')]);
  const found: string[] = [];
  for (const name of await readdir(folder, { recursive: true })) {
    const bytes = await readFile(join(folder, name)).catch(() => null);
    if (forms.some((form) => bytes?.includes(form))) found.push(name);
  }
  return found;
}

const listens = (page: Page) => page.locator('#voiceMode').getByText('VESK listening').waitFor();

/** The loudest that the wave gets in one state, as soon as it moves at all. */
const waveLevel = (page: Page, state: 'LISTENING' | 'SPEAKING') =>
  until(() =>
    page.evaluate(async (state) => {
      const { history } = await (globalThis as Bridged).VeskDesktop.waveSnapshot({
        view: 'organization',
        state,
      });
      return Math.max(0, ...history);
    }, state),
  );

test(
  'the main window has the bridge, stays on the node and sends links outside',
  NEEDS_XVFB,
  async (t) => {
    const machine = await openMachine({
      switches: '--auto-select-screen-capture-source --kiosk-printing',
    });
    t.after(machine.close);
    let visits = 0;
    const foreign = `http://127.0.0.1:${await serve(t, (_request, response) => response.end(`${++visits}`))}/`;
    const downloads = join(machine.home, 'downloads');
    const printer = {
      version: 2,
      selectedDestinationId: 'Save as PDF',
      recentDestinations: [{ id: 'Save as PDF', origin: 'local', account: '' }],
    };
    await createFile(
      join(machine.userData('shell'), 'browser', 'Default', 'Preferences'),
      JSON.stringify({
        download: { default_directory: downloads },
        savefile: { default_directory: machine.home },
        printing: { print_preview_sticky_settings: { appState: JSON.stringify(printer) } },
      }),
    );
    // An earlier start lost its power in the middle.
    const launch = join(machine.dataRoot, 'wovent-local-node-launch.lock', 'launch.json');
    await createFile(launch, JSON.stringify({ pid: 2 ** 30 }));
    const shell = await machine.start('shell', { hasStore: false });
    const { page } = shell;

    await t.test(
      'a second start opens nothing, and brings back a node that has ended',
      async () => {
        await endProcesses(await nodesOn(machine.dataRoot));
        assert.equal(await machine.run('shell').exitCode, 0);
        await until(() => fetch(`${machine.base}/api/health`).catch(() => null));
        assert.equal(shell.windows().length, 1);
        assert.deepEqual(await page.evaluate(() => [outerWidth, outerHeight]), [1380, 900]);
      },
    );

    await t.test('the bridge is frozen, for the top page alone, and carries refusals', async () => {
      const seen = await page.evaluate(async () => {
        const host = globalThis as Bridged;
        const frame =
          document.body.appendChild(document.createElement('iframe')).contentWindow ?? {};
        return {
          changed: [
            Reflect.set(host.VeskDesktop, 'startASR', 1),
            Reflect.set(host.WoventDesktopEdit, 'more', 1),
            Reflect.set(host, 'WoventDesktopLogin', 1),
          ],
          inFrame: Object.getOwnPropertyNames(frame).filter((name) => /wovent|vesk/i.test(name)),
          bindings: Object.getOwnPropertyNames(host).filter((name) =>
            /wovent.*binding/i.test(name),
          ),
          refusal: await host.VeskDesktop.readSessionToken().catch(({ message }: Error) => message),
        };
      });
      assert.deepEqual(seen, {
        changed: [false, false, false],
        inFrame: [],
        bindings: [],
        refusal: 'VESK session access denied',
      });
    });

    await t.test('pasting, downloads, screen sharing and printing work', async () => {
      const email = page.locator('#signInEmail');
      await email.fill('copied');
      await email.press('Control+a');
      await email.press('Control+c');
      await page.locator('#signInPassword').focus();
      assert.equal(
        await page.evaluate(() => (globalThis as Bridged).WoventDesktopEdit.paste()),
        true,
      );
      await until(async () => (await page.locator('#signInPassword').inputValue()) === 'copied');

      const surface = await page.evaluate(async (module) => {
        const { offerDownload } = (await import(
          module
        )) as typeof import('../../../public/ui/downloads.js');
        offerDownload({ content: 'minutes', name: 'minutes.txt', type: 'text/plain' });
        const [track] = (await navigator.mediaDevices.getDisplayMedia()).getVideoTracks();
        const state = track?.readyState;
        track?.stop();
        setTimeout(print);
        return state;
      }, '/ui/downloads.js');
      assert.equal(surface, 'live');
      await until(() => existsSync(join(downloads, 'minutes.txt')));
      await until(async () => (await readdir(machine.home)).some((name) => name.endsWith('.pdf')));
    });

    await t.test(
      'only mail drafts and https windows reach the opener, each as one argument',
      async () => {
        const draft = 'mailto:a@example.org?subject=Hi&body=$(touch%20x)';
        await page.evaluate(
          ({ draft, foreign }) => {
            const follow = (href: string, target = '') => {
              document.body
                .appendChild(Object.assign(document.createElement('a'), { href, target }))
                .click();
            };
            Reflect.set(globalThis, 'isSamePage', true);
            follow('https://example.org/in-place');
            follow(foreign);
            follow(foreign, '_blank');
            window.open('file:///etc/passwd');
            follow('https://example.org/link', '_blank');
            window.open('https://example.org/window');
            location.assign(draft);
          },
          { draft, foreign },
        );
        await until(async () => (await machine.opened()).length >= 3);
        assert.deepEqual((await machine.opened()).toSorted(), [
          '1 https://example.org/link',
          '1 https://example.org/window',
          `1 ${draft}`,
        ]);
      },
    );

    await t.test('the program stops what the guards inside the page cannot see', async () => {
      const session = await page.context().newCDPSession(page);
      assert.equal(
        (await session.send('Page.navigate', { url: foreign })).errorText,
        'net::ERR_ABORTED',
      );
      assert.ok(await page.evaluate(() => Reflect.has(globalThis, 'isSamePage')));
      const browser = await shell.browser.newBrowserCDPSession();
      const { targetId } = await browser.send('Target.createTarget', {
        url: 'about:blank',
        newWindow: true,
      });
      await until(
        async () =>
          !(await browser.send('Target.getTargets')).targetInfos.some(
            (one) => one.targetId === targetId,
          ),
      );
      await session.send('Page.navigate', { url: 'data:text/html,elsewhere' });
      await until(() =>
        page
          .evaluate(() => location.protocol === 'http:' && !('isSamePage' in globalThis))
          .catch(() => false),
      );
      assert.equal(visits, 0);
    });

    await t.test('the command that removes a member names the folder of this node', async () => {
      const command = await page.evaluate(async (module) => {
        const { commandOf } = (await import(
          module
        )) as typeof import('../../../public/accounts/account-ui/member-removal.js');
        return commandOf('organization', 'member');
      }, '/accounts/account-ui/member-removal.js');
      const words = execFileSync('sh', ['-c', `printf '%s\\n' ${command}`], {
        env: machine.environment,
        encoding: 'utf8',
      });
      assert.equal(words.split('\n')[2], `--root=${machine.dataRoot}`);
    });

    await t.test(
      'without a credential store the member is told, and the node outlives the window',
      async () => {
        await foundOrganization(machine);
        await page.evaluate(keepNotices);
        await signInAndStay(page);
        await noticed(page, /protected login saving unavailable/);
        await page.close();
        assert.equal(await shell.exitCode, 0);
        assert.ok((await fetch(`${machine.base}/api/health`)).ok);
      },
    );
  },
);

test(
  'VESK wakes in its window; a kill leaves no window, microphone or token, and loses nothing',
  NEEDS_XVFB,
  async (t) => {
    const machine = await openMachine();
    t.after(machine.close);
    const { say, listeners } = await installScriptedRecognizer(
      join(machine.environment.WOVENT_ENGINES_DIR, 'listening'),
    );
    const shell = await machine.start('shell');
    await foundOrganization(machine);
    await signInAndStay(shell.page);
    const token = await shell.page.evaluate(() => sessionStorage.getItem('wovent-session-v1'));
    assert.ok(token);

    await shell.page.locator('#veskAssistantToggle:has(iframe[src])').click();
    const hud = await shell.windowAt(HUD);
    await listens(hud);
    assert.equal(await hud.locator('#linkedOrganization').textContent(), 'Rowing club');
    assert.deepEqual(await hud.evaluate(() => [innerWidth, innerHeight]), [412, 484]);
    assert.equal(await waveLevel(hud, 'LISTENING'), 0.25);
    const listening = await listeners();
    await shell.page.reload();
    await shell.page.locator('#accountButton').getByText('Ann Example').waitFor();
    assert.deepEqual(await listeners(), listening, 'the microphone is the voice window’s');
    await say('vesk');
    assert.ok((await waveLevel(hud, 'SPEAKING')) > 0);
    await until(async () => (await listeners()).length === 1);

    // This edit never reaches the node: only the window's profile has it.
    const { page } = shell;
    await page.evaluate(() => {
      globalThis.fetch = () => Promise.reject(new TypeError('Failed to fetch'));
    });
    await page.locator('[data-page="tasks"]').first().click();
    await page.locator('#view [data-add]').first().click();
    await page.getByRole('dialog').getByRole('textbox').first().fill('Mend the oars');
    await page.evaluate(keepNotices);
    await page.keyboard.press('Enter');
    await noticed(page, /saved/i);

    shell.child.kill('SIGKILL');
    await until(async () => !shell.browser.isConnected() && (await listeners()).length === 0);
    const profile = machine.userData('shell');
    assert.deepEqual(await filesWith(profile, token, PASSWORD), []);

    const next = await machine.start('shell');
    await next.page.locator('#accountButton').getByText('Ann Example').waitFor();
    await next.page.locator('[data-page="tasks"]').first().click();
    await next.page.locator('#view').getByText('Mend the oars').first().waitFor();
    await next.page.locator('#veskAssistantToggle:has(iframe[src])').click();
    await listens(await next.windowAt(HUD));
    await until(async () => (await listeners()).length === 1);
    await next.page.close();
    assert.equal(await next.exitCode, 0);
    assert.deepEqual(await listeners(), []);
    assert.deepEqual(
      (await readdir(machine.environment.TMPDIR)).filter((name) => name.includes('vesk')),
      [],
    );
    assert.deepEqual(await filesWith(profile, token, PASSWORD), []);
    assert.equal((await stat(profile)).mode & 0o777, 0o700);
  },
);

test(
  'unsent work turns up again while another user’s node has the port of its pages',
  NEEDS_XVFB,
  async (t) => {
    const machine = await openMachine();
    t.after(machine.close);
    const before = await machine.start('shell');
    await foundOrganization(machine);
    await signInAndStay(before.page);
    await before.page.evaluate(() => localStorage.setItem('draft', 'Mend the oars'));
    // From then on, the offline worker stands between the pages and the node.
    await before.page.waitForFunction(
      () => navigator.serviceWorker.controller?.state === 'activated',
    );
    await before.page.close();
    await before.exitCode;

    await endProcesses(await nodesOn(machine.dataRoot));
    const asked = new Set<string>();
    const answerOfAnother = (request: IncomingMessage, response: ServerResponse) => {
      asked.add(`${request.url}`);
      // To a browser, it passes for the user's own.
      const isBrowser = request.headers['user-agent']?.startsWith('Mozilla');
      const folder = isBrowser ? machine.dataRoot : '/home/another';
      response.setHeader(FOLDER_HEADER, folderDigest(folder)).end('{}');
    };
    // The system may still be closing the connections of the node that has ended.
    await until(() => serve(t, answerOfAnother, machine.port).catch(() => 0));
    const { page, ...shell } = await machine.start('shell');
    await page.locator('#accountButton').getByText('Ann Example').waitFor();
    assert.equal(new URL(page.url()).port, String(machine.port));
    assert.equal(await page.evaluate(() => localStorage.getItem('draft')), 'Mend the oars');
    await page.locator('#veskAssistantToggle:has(iframe[src])').click();
    await (await shell.windowAt(HUD)).getByText('Rowing club').first().waitFor();
    assert.deepEqual([...asked], ['/api/health']);

    await page.close();
    assert.equal(await shell.exitCode, 0);
    // A browser that takes no detour would show the other user's pages the stored work.
    const settings = { WOVENT_BROWSER: join(machine.home, 'direct') };
    await writeFile(
      settings.WOVENT_BROWSER,
      `#!/bin/bash\nexec '${machine.home}/browser' "\${@/#--host-resolver-rules*/--no-pings}"\n`,
      { mode: 0o700 },
    );
    const refused = await machine.start('shell', { settings });
    await refused.page.getByText(/Another user of this computer/).waitFor();
    assert.deepEqual([...asked], ['/api/health']);
  },
);

test(
  'shell and companion started together share one node, and only one listens',
  NEEDS_XVFB,
  async (t) => {
    const machine = await openMachine();
    t.after(machine.close);
    const { listeners } = await installScriptedRecognizer(
      join(machine.environment.WOVENT_ENGINES_DIR, 'listening'),
    );
    const [shell, companion] = await Promise.all([
      machine.start('shell'),
      machine.start('companion'),
    ]);
    assert.equal((await nodesOn(machine.dataRoot)).length, 1);
    await foundOrganization(machine);
    const { page } = companion;
    await page.locator('#loginEmail').fill(EMAIL);
    await page.locator('#loginPassword').fill(PASSWORD);
    await page.keyboard.press('Enter');
    await listens(page);
    const startInShell = () =>
      shell.page.evaluate(() => (globalThis as Bridged).VeskDesktop.startASR());
    assert.deepEqual(await startInShell(), {
      started: false,
      reason: 'Another Wovent VESK voice HUD is already using the microphone',
    });

    const { token, ...seen } = await page.evaluate(async () => {
      const { VeskDesktop, WoventDesktopLogin } = globalThis as Bridged;
      window.open('https://example.org/');
      location.assign('/');
      return {
        token: await VeskDesktop.readSessionToken(),
        microphone: (await navigator.mediaDevices.getUserMedia({ audio: true })).active,
        notifications: await Notification.requestPermission(),
        login: await WoventDesktopLogin.load().catch(() => 'refused'),
      };
    });
    assert.deepEqual(seen, { microphone: true, notifications: 'denied', login: 'refused' });
    assert.match(page.url(), HUD);
    await page.locator('#veskWindowClose').dispatchEvent('click');
    assert.equal(await companion.exitCode, 0);
    assert.deepEqual([await listeners(), await machine.opened()], [[], []]);
    assert.ok(token);
    assert.deepEqual(await filesWith(machine.userData('companion'), token, PASSWORD), []);

    const heard = await shell.page.evaluate(async () => {
      const { VeskDesktop } = globalThis as Bridged;
      const events: string[] = [];
      VeskDesktop.onASREvent(() => events.push('unsubscribed'))();
      await new Promise((resolve) => {
        VeskDesktop.onASREvent(({ event }) => resolve(events.push(event)));
        void VeskDesktop.startASR();
      });
      return events;
    });
    assert.deepEqual(heard, ['ready']);

    // Neither a reload nor a crash leaves the microphone open behind it.
    await shell.page.reload();
    await until(async () => (await listeners()).length === 0);
    await startInShell();
    await until(async () => (await listeners()).length === 1);
    const session = await shell.browser.newBrowserCDPSession();
    const { processInfo } = await session.send('SystemInfo.getProcessInfo');
    await endProcesses(processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id));
    await until(async () => (await listeners()).length === 0);
  },
);

test(
  'another program on the port leads to an error box or an error page, and is left alone',
  NEEDS_XVFB,
  async (t) => {
    const port = await serve(t, (_request, response) => response.end('{"protocol":"other"}'));
    const machine = await openMachine({ port });
    t.after(machine.close);
    const shell = await machine.start('shell');
    assert.equal(await shell.page.title(), 'Wovent startup error');
    assert.deepEqual(await shell.page.locator('p').allTextContents(), [
      'Wovent relay port is occupied by another service',
      `Verify the approved Wovent relay is free on port ${port}.`,
    ]);
    // The window may be gone before the click is reported.
    await shell.page
      .getByRole('button', { name: 'OK' })
      .click()
      .catch(() => undefined);
    assert.equal(await shell.exitCode, 1);

    const { page } = await machine.start('companion');
    await page.getByText('The authenticated organization node is unavailable.').waitFor();
    await assert.rejects(
      page.evaluate(() => (globalThis as Bridged).VeskDesktop.readSessionToken()),
      /denied outside its authorized window/,
    );
    assert.ok(!existsSync(machine.dataRoot));

    for (const [browser, message] of [
      ['missing', /found none/],
      ['/bin/false', /did not answer/],
    ] as const) {
      const failed = machine.run('shell', { settings: { WOVENT_BROWSER: browser } });
      assert.equal(await failed.exitCode, 1);
      assert.match(failed.errors(), message);
    }
  },
);

test(
  'whoever unpacks an update beside the old version reads how to stop the node of that one',
  NEEDS_XVFB,
  async (t) => {
    const features = { veskHudStandalone: true, universalAIBridge: true };
    const port = await serve(t, (_request, response) =>
      response
        .setHeader(FOLDER_HEADER, folderDigest(machine.dataRoot))
        .end(JSON.stringify({ protocol: NODE_PROTOCOL, features })),
    );
    const machine = await openMachine({ port });
    t.after(machine.close);
    const { page } = await machine.start('shell');
    await page.getByText('Restart the computer, or stop the node').waitFor();
  },
);
