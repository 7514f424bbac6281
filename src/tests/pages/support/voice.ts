// Stand-ins for what the voice pages get from outside: a desktop program, the browser's speech
// recognition and a pair of ears.

import type { Page } from 'playwright-core';
import { joinRecordings } from '../../../node-runtime/voice/wav.js';
import type {
  RecognizerEvent,
  RecognizerStart,
  VeskDesktop,
  WaveRequest,
  WaveSnapshot,
} from '../../../public/common/desktop-bridge.js';

export function tone(seconds: number, loudness = 0.5): Buffer {
  const rate = 8000;
  const samples = Int16Array.from({ length: seconds * rate }, (_, index) =>
    Math.round(Math.sin(index / 3) * loudness * 32_767),
  );
  return joinRecordings([{ sampleRate: rate, frames: Buffer.from(samples.buffer) }]);
}

/** A desktop program behind a page. Its fields and `handlers` may be changed at any time. */
export function standInDesktop(token: string | null = null, organizationId: string | null = null) {
  const calls: string[] = [];
  const waveRequests: WaveRequest[] = [];
  /** Tells the page that the recognizer hears from now on. */
  let announceReady = async (): Promise<void> => {};
  const program = {
    token,
    /** Until this comes true, a recognizer that was started hears nothing. */
    loaded: Promise.resolve(),
    isListening: false,
    calls,
    waveRequests,
    handlers: {
      readSessionToken: () => program.token,
      readLinkedOrganization: () => organizationId,
      saveSessionToken(saved: string) {
        program.token = saved;
        return { stored: true };
      },
      clearSessionToken() {
        program.token = null;
        return { cleared: true };
      },
      async startASR(): Promise<RecognizerStart> {
        program.isListening = true;
        void program.loaded.then(() => announceReady());
        return { started: true, backend: 'stand-in' };
      },
      stopASR() {
        program.isListening = false;
        return { stopped: true };
      },
      approvedWakeAudio: (): string => tone(0.2).toString('base64'),
      closeWindow: () => ({ closed: true }),
      toggleHud: (request: { organizationId: string }): object => ({ ...request, opened: true }),
      waveSnapshot(request: WaveRequest): WaveSnapshot | Promise<WaveSnapshot> {
        waveRequests.push(request);
        const state = request.view === 'owner' ? 'IDLE' : request.state;
        return {
          state,
          level: 0.15,
          history: [0.15],
          meter_online: true,
          microphone_enabled: true,
        };
      },
    } satisfies Partial<Record<keyof VeskDesktop, unknown>>,

    async install(page: Page): Promise<void> {
      announceReady = () => recognize(page, '', 'ready').catch(() => {});
      await page.exposeFunction(
        'callDesktop',
        (name: keyof typeof program.handlers, argument: never) => {
          if (name !== 'waveSnapshot') calls.push(name);
          return program.handlers[name](argument);
        },
      );
      await page.addInitScript((names) => {
        if (window !== top) return;
        const call = (name: string) => (argument?: unknown) =>
          Reflect.get(window, 'callDesktop')(name, argument) as Promise<unknown>;
        const bridge = {
          ...Object.fromEntries(names.map((name) => [name, call(name)])),
          approvedWakeAudio: async () =>
            Uint8Array.from(atob(String(await call('approvedWakeAudio')())), (byte) =>
              byte.charCodeAt(0),
            ),
          onASREvent(listener: (event: RecognizerEvent) => void) {
            const pass = (event: Event) => listener((event as CustomEvent<RecognizerEvent>).detail);
            addEventListener('recognized', pass);
            return () => removeEventListener('recognized', pass);
          },
        };
        Object.assign(window, { VeskDesktop: Object.freeze(bridge) });
      }, Object.keys(program.handlers));
    },
  };
  return program;
}

/** What the desktop program's recognizer, or else the browser's, reports. */
export const recognize = (page: Page, text: string, event = 'speech') =>
  page.evaluate((detail) => void dispatchEvent(new CustomEvent('recognized', { detail })), {
    event,
    text,
    confidence: 1,
    error_type: '',
  });

/** A browser recognizer that hears what `recognize` is given. */
export const standInBrowserRecognizer = (page: Page) =>
  page.addInitScript(() => {
    class Recognition extends EventTarget {
      readonly #hear = (event: Event): void => {
        const { event: kind, text } = (event as CustomEvent<RecognizerEvent>).detail;
        const results = [Object.assign([{ transcript: text }], { isFinal: true })];
        const report = new Event(kind === 'speech' ? 'result' : kind);
        if (kind === 'end') removeEventListener('recognized', this.#hear);
        this.dispatchEvent(Object.assign(report, { results, resultIndex: 0, error: text }));
      };
      start(): void {
        addEventListener('recognized', this.#hear);
      }
      abort(): void {
        removeEventListener('recognized', this.#hear);
        this.dispatchEvent(Object.assign(new Event('error'), { error: 'aborted' }));
      }
    }
    Object.assign(window, { SpeechRecognition: Recognition });
  });

/** Notes every recording that a page begins to play. Call it before the page loads. */
export async function listenTo(page: Page) {
  await page.addInitScript(() => {
    const played: HTMLMediaElement[] = [];
    const { play } = HTMLMediaElement.prototype;
    Object.assign(window, { played });
    HTMLMediaElement.prototype.play = function () {
      played.push(this);
      return play.call(this);
    };
  });
  const played = () =>
    page.evaluateHandle(() => Reflect.get(window, 'played') as HTMLMediaElement[]);
  return {
    count: async () => (await played()).evaluate((all) => all.length),
    isSounding: async () => (await played()).evaluate((all) => all.some(({ paused }) => !paused)),
    /** As a media key or a phone call does. */
    pause: async () => (await played()).evaluate((all) => all.at(-1)?.pause()),
    /** Winds the latest recording to its end; completes with its length in seconds. */
    skipToEnd: async () =>
      (await played()).evaluate((all) => {
        const audio = all.at(-1) as HTMLMediaElement;
        audio.currentTime = audio.duration;
        return audio.duration;
      }),
  };
}

/** Holds back the node's next reply to a matching request, until it is released. */
export async function holdReply(page: Page, path: RegExp) {
  let [arrive, release] = [() => {}, () => {}];
  const arrived = new Promise<void>((resolve) => (arrive = resolve));
  const released = new Promise<void>((resolve) => (release = resolve));
  await page.route(
    path,
    async (route) => {
      const response = await route.fetch();
      arrive();
      await released;
      await route.fulfill({ response });
    },
    { times: 1 },
  );
  return { arrived, release };
}
