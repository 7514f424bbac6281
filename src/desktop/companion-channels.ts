// What the companion does for its one page. Above all it keeps the member's session, sealed.

import { join } from 'node:path';
import { readBytesFile, removeFile, replaceFile } from '../node-runtime/common/files.js';
import { createQueueLock } from '../node-runtime/common/queue-lock.js';
import { isKeyText } from '../public/common/identifiers.js';
import type { Results } from './channel-table.js';
import type { Channels } from './channels.js';
import type { ProtectedStore } from './protected-store.js';
import { isPageOf } from './sender.js';
import type { DesktopWindow } from './windows.js';

export function installCompanionChannels(options: {
  readonly channels: Channels;
  readonly store: ProtectedStore;
  readonly userData: string;
  readonly getWindow: () => DesktopWindow | null;
  /** The address of the voice page; null without a node. */
  readonly getAddress: () => string | null;
  readonly wakeAudio: () => Promise<Uint8Array>;
}): void {
  const { channels, store, userData, getWindow, getAddress, wakeAudio } = options;
  const file = join(userData, 'vesk-session.dpapi');
  // Saving may have to wait until the user has unlocked the credential store. Without this lock, a
  // sign-out in the meantime would be undone by the save that it overtook.
  const withLock = createQueueLock();

  function serve<Channel extends keyof Results>(
    channel: Channel,
    handler: (argument: unknown) => Promise<Results[Channel]>,
  ): void {
    channels.handle(channel, (sender, argument) => {
      if (isPageOf(sender, getWindow()) && sender.address === getAddress())
        return handler(argument);
      throw new Error('VESK companion action denied outside its authorized window');
    });
  }

  async function readSession(): Promise<string | null> {
    const sealed = await readBytesFile(file);
    const token = sealed && (await store.decrypt(sealed));
    return isKeyText(token) ? token : null;
  }

  async function saveSession(token: unknown): Promise<Results['vesk-hud:session-save']> {
    if (!isKeyText(token)) throw new Error('Invalid Wovent account session');
    const sealed = await store.encrypt(token).catch(() => null);
    if (!sealed) return { stored: false, reason: 'OS encryption unavailable' };
    await replaceFile(file, sealed);
    return { stored: true };
  }

  serve('vesk-hud:approved-wake', wakeAudio);
  serve('vesk-hud:session-read', () => withLock(file, readSession).catch(() => null));
  serve('vesk-hud:session-save', (token) => withLock(file, () => saveSession(token)));
  serve('vesk-hud:session-clear', async () => {
    await withLock(file, () => removeFile(file)).catch(() => undefined);
    return { cleared: true };
  });
  serve('vesk-hud:window-close', async () => {
    await getWindow()?.close();
    return { closed: true };
  });
}
