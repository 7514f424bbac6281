// The shell's voice window. The main window lends it a session, which is checked against the
// organization first and stays in memory only for as long as the window does.

import { createQueueLock } from '../node-runtime/common/queue-lock.js';
import type { HudClosed, HudOpened } from '../public/common/desktop-bridge.js';
import { fieldsOf, listOf } from '../public/common/fields.js';
import { isKeyText, isUuidInAnyCase } from '../public/common/identifiers.js';
import { is } from '../public/common/shapes.js';
import { parseJson, textOf } from '../public/common/text.js';
import { DESKTOP_PORT, hudAddress, isOnNode, nodeBase } from './addresses.js';
import type { Channels } from './channels.js';
import { getFromNode } from './node-requests.js';
import { isPageOf, type Sender } from './sender.js';
import { type DesktopWindow, VOICE_WINDOW, type WindowFactory } from './windows.js';

const SessionLink = is.exact({ token: is.anything, organizationId: is.anything });

export async function verifyVeskLinkedMembership(request: {
  readonly token: unknown;
  readonly organizationId: unknown;
  readonly port?: number;
  readonly get?: typeof getFromNode;
}) {
  const { token, organizationId, port = DESKTOP_PORT, get = getFromNode } = request;
  if (!isKeyText(token) || !isUuidInAnyCase(organizationId)) {
    throw new Error('A valid authenticated account and organization are required');
  }
  const { status, body } = await get(`${nodeBase(port)}/api/auth/me`, {
    headers: { authorization: `Bearer ${token}`, accept: 'application/json' },
    silence: [3500, 'Local VESK account verification timed out'],
    size: [12_000, 'Account authorization response too large'],
  });
  if (status !== 200) throw new Error('Sign in again to connect VESK');
  const account = parseJson(body);
  if (account === undefined) throw new Error('VESK account membership check failed');
  const user = fieldsOf(fieldsOf(account).user);
  if (user.mustChangePassword === true) {
    throw new Error('Complete first-login password change before voice access');
  }
  const organization = listOf(fieldsOf(account).organizations)
    .map(fieldsOf)
    .find(({ id }) => id === organizationId);
  if (!organization) throw new Error('This email is not a member of the requested organization');
  return { userId: textOf(user.id), organizationId, organizationName: textOf(organization.name) };
}

/** A person may belong to hundreds of organizations, each of which takes about 300 bytes. */
const LARGEST_ACCOUNT = 2_000_000;

/** Asks like `getFromNode`, but hands on only what the check reads of an account. */
const getMembership =
  (organizationId: unknown): typeof getFromNode =>
  async (address, request) => {
    const size = [LARGEST_ACCOUNT, request.size?.[1] ?? ''] as const;
    const { status, body } = await getFromNode(address, { ...request, size });
    const account = parseJson(body);
    if (account === undefined) return { status, body };
    const { user, organizations } = fieldsOf(account);
    const { id, mustChangePassword } = fieldsOf(user);
    const joined = listOf(organizations).filter((each) => fieldsOf(each).id === organizationId);
    const needed = { user: { id, mustChangePassword }, organizations: joined };
    return { status, body: JSON.stringify(needed) };
  };

const verifyMembership: typeof verifyVeskLinkedMembership = (request) =>
  verifyVeskLinkedMembership({ get: getMembership(request.organizationId), ...request });

export function installWoventVeskWindow(options: {
  readonly windows: Pick<WindowFactory, 'open'>;
  readonly channels: Channels;
  readonly getMainWindow: () => DesktopWindow | null;
  readonly wakeAudio: () => Promise<Uint8Array>;
  /** The port in the address of the pages. */
  readonly port?: number;
  /** Where the node is reached, when that is another one. */
  readonly nodePort?: number;
  readonly check?: typeof verifyVeskLinkedMembership;
  readonly onHudClosed?: () => Promise<unknown>;
}) {
  const { windows, channels, getMainWindow, wakeAudio, onHudClosed } = options;
  const { port = DESKTOP_PORT, nodePort = port, check = verifyMembership } = options;
  const address = hudAddress(port);
  let hud: DesktopWindow | null = null;
  let link: { readonly token: string; readonly organizationId: string } | null = null;
  /** For whom the window was opened last. After a sign-out there, only they may sign in again. */
  let member: { readonly userId: string; readonly organizationId: string } | null = null;

  // Opening a window takes so long that a double click would otherwise open two.
  const withLock = createQueueLock();
  const inTurn = <Result>(step: () => Promise<Result>) => withLock('hud', step);
  const announce = (opened: boolean): void => getMainWindow()?.push('vesk-hud:state', { opened });

  function forget(): void {
    onHudClosed?.().catch(() => undefined);
    hud = null;
    link = null;
    member = null;
    announce(false);
  }

  async function close(): Promise<void> {
    link = null;
    await hud?.close();
  }

  async function makeWindow(): Promise<DesktopWindow> {
    const window = await windows.open({ ...VOICE_WINDOW, staysOn: { exact: address } });
    void window.closed.then(forget);
    return window;
  }

  async function open(request: unknown): Promise<HudOpened> {
    if (!SessionLink(request)) throw new Error('Invalid VESK session link');
    const { token } = request;
    const checked = await check({ token, organizationId: request.organizationId, port: nodePort });
    const { userId, organizationId } = checked;
    const existing = hud !== null;
    const window = (hud ??= await makeWindow());
    link = { token: textOf(token), organizationId };
    member = { userId, organizationId };
    try {
      // An open window loads anew, so that its page never mixes two identities.
      await window.load(address);
      await window.raise();
    } catch (error) {
      await close();
      throw error;
    }
    if (!existing) announce(true);
    return { opened: true, organizationId, existing };
  }

  async function toggle(request: unknown): Promise<HudOpened | HudClosed> {
    if (!hud) return open(request);
    const organizationId = link?.organizationId ?? '';
    await close();
    return { opened: false, closed: true, organizationId };
  }

  /** Takes a new session of the same member in place of one that has ended. */
  async function renewLink(token: unknown): Promise<void> {
    const expected = member;
    const checked =
      expected &&
      (await check({ token, organizationId: expected.organizationId, port: nodePort }).catch(
        () => null,
      ));
    if (!checked || member !== expected || checked.userId !== expected.userId) {
      throw new Error('Cross-account VESK session update denied');
    }
    link = { token: textOf(token), organizationId: expected.organizationId };
  }

  const isMain = (sender: Sender): boolean =>
    isPageOf(sender, getMainWindow()) && isOnNode(sender.address, port);
  const isHud = (sender: Sender): boolean => isPageOf(sender, hud) && sender.address === address;

  channels.handle('vesk-hud:open', (sender, request) => {
    if (!isMain(sender)) throw new Error("Only Wovent's authenticated main window may open VESK");
    return inTurn(() => open(request));
  });
  channels.handle('vesk-hud:toggle', (sender, request) => {
    if (!isMain(sender)) throw new Error('Only Wovent may toggle its VESK organization HUD');
    return inTurn(() => toggle(request));
  });
  channels.handle('vesk-hud:window-close', async (sender) => {
    if (!isHud(sender)) throw new Error('Only the authorized VESK window may close itself');
    // Closes the window that asked. By now `hud` may be another one.
    await inTurn(() => sender.window.close());
    return { closed: true };
  });
  channels.handle('vesk-hud:approved-wake', (sender) => {
    if (isHud(sender) && link) return wakeAudio();
    throw new Error('VESK wake audio requires an authenticated organization');
  });
  channels.handle('vesk-hud:session-read', (sender) => {
    if (!isHud(sender)) throw new Error('VESK session access denied');
    return link?.token ?? null;
  });
  channels.handle('vesk-hud:selected-org', (sender) => {
    if (!isHud(sender)) throw new Error('VESK organization access denied');
    return link?.organizationId ?? null;
  });
  channels.handle('vesk-hud:session-save', async (sender, token) => {
    if (!isHud(sender)) throw new Error('Cross-account VESK session update denied');
    if (token !== link?.token) await renewLink(token);
    return {
      stored: false,
      reason: 'Session shared temporarily from signed-in Wovent memory only',
    };
  });
  channels.handle('vesk-hud:session-clear', (sender) => {
    if (!isHud(sender)) throw new Error('VESK session clearance denied');
    link = null;
    return { cleared: true };
  });

  return { getWindow: () => hud, close: () => inTurn(close) };
}
