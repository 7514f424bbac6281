// Keeps a member signed in from one start of the shell to the next: the session token, sealed, and
// never the password.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { readTextFile, removeFile, replaceFile } from '../node-runtime/common/files.js';
import { createQueueLock } from '../node-runtime/common/queue-lock.js';
import { DAY_MS } from '../node-runtime/common/time.js';
import type { RememberedLogin, SavedLogin } from '../public/common/desktop-bridge.js';
import { fieldsOf } from '../public/common/fields.js';
import { EMAIL_FORM, isKeyText } from '../public/common/identifiers.js';
import { is } from '../public/common/shapes.js';
import { parseJson, textOf } from '../public/common/text.js';
import { DESKTOP_PORT, isOnNode } from './addresses.js';
import type { Channels } from './channels.js';
import type { ProtectedStore } from './protected-store.js';
import { isPageOf, type Sender } from './sender.js';
import type { DesktopWindow } from './windows.js';

const SCHEMA = 'wovent.desktop.remember.v1';
const LIFETIME_MS = 7 * DAY_MS;

const LoginFile = is.object({
  schema: is.oneOf(SCHEMA),
  email: is.text({ pattern: EMAIL_FORM }),
  sealed: is.text({ max: 1200 }),
});
const Session = is.object({ token: isKeyText, expiresAt: is.number() });
const NewEmail = is.text({ max: 250, pattern: EMAIL_FORM });

const failure = (message: string): Error =>
  Object.assign(new Error(`Wovent remembered login: ${message}`), { code: 'WOVENT_SECURE_LOGIN' });

export function createDesktopRememberedLogin(options: {
  readonly root: string;
  readonly store: ProtectedStore;
  readonly now?: () => number;
}) {
  const { root, store, now = Date.now } = options;
  if (!root || !store) throw failure('Secure storage is required');
  const filename = join(root, 'remembered-wovent-login-v1.json');
  // Saving may have to wait until the user has unlocked the credential store. Without this lock, a
  // sign-out in the meantime would be undone by the save that it overtook.
  const withLock = createQueueLock();

  async function read(): Promise<RememberedLogin> {
    const text = await readTextFile(filename).catch(() => '');
    if (text === null) return { remembered: false };
    const file = parseJson(text);
    if (file === undefined) throw failure('Saved login is unreadable');
    if (!LoginFile(file)) throw failure('Invalid saved login');
    const { email } = file;
    if (!(await store.isAvailable())) {
      return { remembered: false, secureStorageUnavailable: true, email };
    }
    const session = await store
      .decrypt(Buffer.from(file.sealed, 'base64'))
      .then(parseJson, () => null);
    if (!Session(session)) throw failure('Protected saved login cannot be decrypted');
    const { token, expiresAt } = session;
    if (expiresAt > now()) return { remembered: true, email, token, expiresAt };
    await removeFile(filename);
    return { remembered: false, expired: true, email };
  }

  async function save(login: unknown): Promise<SavedLogin> {
    const { email: typed, token } = fieldsOf(login);
    const email = textOf(typed).trim().toLowerCase();
    if (!NewEmail(email) || !isKeyText(token)) throw failure('Invalid login details');
    if (!(await store.isAvailable())) throw failure('Windows protected storage is unavailable');
    const expiresAt = now() + LIFETIME_MS;
    const sealed = await store.encrypt(JSON.stringify({ token, expiresAt })).catch(() => null);
    if (!sealed?.length) throw failure('Encryption failed');
    const file = { schema: SCHEMA, email, sealed: sealed.toString('base64') };
    await replaceFile(filename, JSON.stringify(file), `${filename}.${randomUUID()}.tmp`);
    return { remembered: true, email, expiresAt };
  }

  async function clear(): Promise<{ readonly remembered: false }> {
    await removeFile(filename);
    return { remembered: false };
  }

  return {
    filename,
    read: () => withLock(filename, read),
    save: (login: unknown) => withLock(filename, () => save(login)),
    clear: () => withLock(filename, clear),
  };
}

export function installWoventDesktopRemember(options: {
  readonly channels: Channels;
  readonly store: ProtectedStore;
  readonly userData: string;
  readonly getMainWindow: () => DesktopWindow | null;
  readonly port?: number;
}) {
  const { channels, store, userData, getMainWindow, port = DESKTOP_PORT } = options;
  const login = createDesktopRememberedLogin({ root: userData, store });

  function loginFor(sender: Sender): typeof login {
    if (!isPageOf(sender, getMainWindow())) throw failure('Main window required');
    if (!URL.canParse(sender.address)) throw failure('Untrusted frame');
    if (!isOnNode(sender.address, port)) throw failure('Untrusted renderer');
    return login;
  }

  channels.handle('wovent-remember:load', (sender) => loginFor(sender).read());
  channels.handle('wovent-remember:save', (sender, details) => loginFor(sender).save(details));
  channels.handle('wovent-remember:clear', (sender) => loginFor(sender).clear());
  return login;
}
