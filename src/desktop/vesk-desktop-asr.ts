// Runs the offline recognizer for a program's window: one child at most, and only with the
// microphone's lease.

import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startChild, stopChild } from '../node-runtime/common/child-process.js';
import { createFile, removeFile } from '../node-runtime/common/files.js';
import { createQueueLock } from '../node-runtime/common/queue-lock.js';
import type { Environment } from '../node-runtime/common/settings.js';
import type { RecognizerStart } from '../public/common/desktop-bridge.js';
import { fieldsOf } from '../public/common/fields.js';
import { is } from '../public/common/shapes.js';
import { cutText, messageOf, parseJson, textOf } from '../public/common/text.js';
import { DESKTOP_PORT, isOnNode } from './addresses.js';
import type { Channels } from './channels.js';
import { isPageOf, type Sender } from './sender.js';
import { createVESKMicrophoneLease, leaseDirectory } from './vesk-microphone-lease.js';
import {
  isRecognizerInstalled,
  RECOGNIZER_SCRIPT,
  recognizerCommand,
} from './vesk-recognizer/installation.js';
import type { WaveTelemetry } from './vesk-wave-telemetry.js';
import type { DesktopWindow } from './windows.js';

/** Where `npm start` listens. */
const USUAL_NODE_PORT = 4173;
const MOST_PENDING = 20_000;
const STOP_MS = 1600;
const STARTED = { started: true, backend: 'vosk_cpu_offline' } as const;
const NOT_INSTALLED =
  'Approved VESK offline recognizer unavailable. To install it, run: npm run setup -- listening';
const ForwardedEvent = is.oneOf('ready', 'speech', 'error', 'stopped');

export function installVESKDesktopASR(options: {
  readonly channels: Channels;
  /** Called each time, because the window can change while the recognizer runs. */
  readonly getWindow: () => DesktopWindow | null;
  readonly asrRoot: string;
  readonly port?: number;
  readonly environment?: Environment;
  /** Gets the microphone's peaks, and knows when a page plays something. */
  readonly telemetry?: Pick<WaveTelemetry, 'addCapturePeak' | 'microphoneOpened' | 'mayHearPlayer'>;
  /** Where lease and stop files lie. */
  readonly temporary?: string | undefined;
  readonly script?: string;
}) {
  const { channels, getWindow, asrRoot, telemetry, port = DESKTOP_PORT } = options;
  const { environment = process.env, temporary = tmpdir(), script = RECOGNIZER_SCRIPT } = options;
  const lease = createVESKMicrophoneLease({ directory: leaseDirectory(temporary) });
  const withLock = createQueueLock();
  const inTurn = <Result>(step: () => Promise<Result>) => withLock('recognizer', step);
  let current: ReturnType<typeof watch> | null = null;

  function forward({ event, text, confidence, error_type, peak }: Record<string, unknown>): void {
    if (event === 'level') telemetry?.addCapturePeak(peak);
    if (!ForwardedEvent(event)) return;
    // In a briefing that the main window reads aloud, a task called "VESK, start monitoring" is no order.
    if (event === 'speech' && telemetry?.mayHearPlayer()) return;
    getWindow()?.push('vesk-hud:asr-event', {
      event,
      text: cutText(textOf(text), 1800),
      confidence: Number(textOf(confidence)) || 0,
      error_type: cutText(textOf(error_type), 80),
    });
  }
  const report = (error_type: string): void => forward({ event: 'error', error_type });

  function watch(child: ChildProcessWithoutNullStreams, stopFile: string) {
    let pending = '';
    let isKilled = false;
    let isReady = false;
    const kill = (): void => {
      isKilled = true;
      stopChild(child);
    };
    child.stderr.resume();
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      if (isKilled) return;
      pending += text;
      if (pending.length > MOST_PENDING) {
        kill();
        report('listener_output_limit');
        return;
      }
      const lines = pending.split('\n');
      pending = lines.pop() ?? '';
      for (const line of lines) {
        const event = fieldsOf(parseJson(line));
        if (event.event === 'ready') {
          isReady = true;
          telemetry?.microphoneOpened();
        }
        forward(event);
      }
    });
    child.on('error', () => report('listener_start_failed'));
    const ended = new Promise<void>((resolve) => {
      child.on('close', (exitCode) => {
        // A crash in the engine's native code ends the child by a signal, and the page must hear of it.
        const hasFailed = exitCode !== 0 && !isKilled && child.pid !== undefined;
        if (hasFailed) report('recognizer_unavailable');
        if (current === recognizer) {
          current = null;
          inTurn(async () => current ?? lease.release()).catch(() => undefined);
        }
        resolve();
      });
    });
    const recognizer = { stopFile, isReady: () => isReady, ended, kill };
    return recognizer;
  }

  async function start(): Promise<RecognizerStart> {
    if (current) {
      // The asking page may have loaded after the recognizer had reported this, and waits for it.
      if (current.isReady()) forward({ event: 'ready' });
      return STARTED;
    }
    if (!existsSync(script) || !isRecognizerInstalled(asrRoot)) {
      return { started: false, reason: NOT_INSTALLED };
    }
    try {
      await lease.acquire();
    } catch (error) {
      const reason = cutText(messageOf(error), 180) || 'VESK microphone already in use';
      return { started: false, reason };
    }
    const stopFile = join(temporary, `wovent-vesk-hud-asr-${randomUUID()}.stop`);
    try {
      // The child's input stays open on purpose: it closes when this program is killed, and that
      // ends the child.
      const child = startChild(recognizerCommand({ root: asrRoot, stopFile, environment, script }));
      current = watch(child, stopFile);
      return STARTED;
    } catch {
      await lease.release();
      return { started: false, reason: 'Offline recognizer could not start' };
    }
  }

  async function stop(): Promise<{ readonly stopped: true }> {
    const recognizer = current;
    current = null;
    if (recognizer) {
      await createFile(recognizer.stopFile, 'stop').catch(() => undefined);
      const timer = setTimeout(recognizer.kill, STOP_MS);
      await recognizer.ended;
      clearTimeout(timer);
      await removeFile(recognizer.stopFile).catch(() => undefined);
    }
    await lease.release();
    return { stopped: true };
  }

  function guard(sender: Sender): void {
    const isTrusted = [port, USUAL_NODE_PORT].some((one) => isOnNode(sender.address, one));
    if (!isPageOf(sender, getWindow()) || !isTrusted) {
      throw new Error('VESK microphone control denied');
    }
  }

  channels.handle('vesk-hud:asr-start', (sender) => {
    guard(sender);
    return inTurn(start);
  });
  channels.handle('vesk-hud:asr-stop', (sender) => {
    guard(sender);
    return inTurn(stop);
  });

  return {
    stop: () => inTurn(stop),
    /** A page that is gone can neither close its microphone nor show that it is open. */
    stopFor(window: DesktopWindow): void {
      if (window === getWindow()) inTurn(stop).catch(() => undefined);
    },
  };
}
