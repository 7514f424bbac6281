// Owns the one process that has the trained model loaded: starts it on demand, hands it one text at a
// time, and stops it when it is idle, used up, interrupted or not what it should be.

import type { ChildProcessWithoutNullStreams as Child } from 'node:child_process';
import { fieldsOf } from '../../../public/common/fields.js';
import { is } from '../../../public/common/shapes.js';
import { cutText, parseJson, textOf } from '../../../public/common/text.js';
import { type ChildCommand, startChild, stopChild } from '../../common/child-process.js';
import { demand, refusal } from '../../common/refusal.js';
import { readSetting } from '../../common/settings.js';
import {
  isTrainedVoiceText,
  TRAINED_VESK_VOICE_ID,
  type TrainedWorkerOptions,
  trainedWorkerCommand,
} from '../vesk-trained-voice.js';
import { workerScript } from '../voice-engine.js';
import { verifyPCM16WAV } from '../wav.js';
import { createFrameReader, type Frame } from './frames.js';

export const RESIDENT_WORKER = workerScript('vesk-trained-voice-resident-worker.py');

/** A worker refuses every text after this many. */
const RECORDINGS_PER_WORKER = 48;
const KILL_AFTER_MS = 1800;
const GIVE_UP_AFTER_MS = 2400;
const TIMING_LINE = /VESK_QA_TIMING id=\d+ secs=(\d+(?:\.\d+)?)/;
const OFFLINE_ON_THE_CPU = {
  CUDA_VISIBLE_DEVICES: '-1',
  OMP_NUM_THREADS: '2',
  MKL_NUM_THREADS: '2',
  HF_HUB_OFFLINE: '1',
  HF_HUB_DISABLE_TELEMETRY: '1',
  TOKENIZERS_PARALLELISM: 'false',
};

const interrupted = () => refusal(409, 'VESK speech request interrupted');
const stoppedUnexpectedly = () =>
  refusal(503, 'VESK worker stopped unexpectedly; no voice fallback');
const later = (ms: number, act: () => void) => setTimeout(act, ms).unref();
const numberOr = (value: unknown, otherwise: number | null) =>
  typeof value === 'number' ? value : otherwise;

interface Pending<Value> {
  readonly resolve: (value: Value) => void;
  readonly reject: (error: unknown) => void;
}

interface Worker {
  readonly child: Child;
  /** Settles when the model is loaded or cannot be. */
  readonly ready: Promise<void>;
  isReady: boolean;
  recordings: number;
}

export interface SessionOptions extends TrainedWorkerOptions {
  readonly spawnProcess?: (command: ChildCommand) => Child;
  readonly idleTimeoutMs?: number;
  /** The limit of the start-up, and of each request after it. */
  readonly maxWaitMs?: number;
}

export class VESKWarmVoiceSession {
  readonly #options: SessionOptions;
  #worker: Worker | null = null;
  #starting: Pending<void> | null = null;
  #waiting: Pending<Buffer> | null = null;
  #idle: NodeJS.Timeout | undefined;
  #isSpeaking = false;
  #closed = false;
  #queued: Promise<unknown> = Promise.resolve();
  #stopping: Promise<void> | null = null;
  readonly #metrics = {
    model: null as string | null,
    loadSeconds: null as number | null,
    cpuThreads: null as number | null,
    lastSynthesisSeconds: null as number | null,
    completed: 0,
  };

  constructor(options: SessionOptions = {}) {
    this.#options = options;
  }

  metrics() {
    const isReady = this.#worker?.isReady;
    return { ...this.#metrics, warmed: isReady === true, warming: isReady === false };
  }

  async warmUp(options: { readonly enabled?: boolean } = {}) {
    if (!this.#isEnabled(options))
      throw refusal(503, 'VESK voice prewarm requires explicit opt-in');
    await (await this.#start()).ready;
    this.#armIdle();
    return { model: this.#metrics.model, warmed: true, loadSeconds: this.#metrics.loadSeconds };
  }

  async speak(
    text: string,
    options: { readonly enabled?: boolean; readonly signal?: AbortSignal | undefined } = {},
  ): Promise<Buffer> {
    if (!this.#isEnabled(options)) {
      throw refusal(503, 'VESK trained resident speech unavailable until opted in');
    }
    if (!isTrainedVoiceText(text)) throw refusal(400, 'VESK signed speech text length invalid');
    if (options.signal?.aborted) throw interrupted();
    const turn = this.#queued.then(() => this.#request(text, options.signal));
    this.#queued = turn.catch(() => undefined);
    return turn;
  }

  interrupt() {
    this.#fail(refusal(409, 'VESK speech deliberately interrupted'));
    return { interrupted: true };
  }

  /** Completes when the worker has gone. A closed session never starts another. */
  async close(): Promise<void> {
    this.#closed = true;
    this.#fail(refusal(503, 'VESK voice candidate session stopped'));
    await this.#stopping;
  }

  #isEnabled({ enabled }: { readonly enabled?: boolean }): boolean {
    return enabled ?? readSetting('VESK_CUSTOM_TTS_QA_ENABLED', this.#options.environment);
  }

  async #request(text: string, signal: AbortSignal | undefined): Promise<Buffer> {
    if (signal?.aborted) throw interrupted();
    const interrupt = (): void => void this.interrupt();
    clearTimeout(this.#idle);
    this.#isSpeaking = true;
    signal?.addEventListener('abort', interrupt);
    try {
      const worker = await this.#start();
      // Cancelled while the previous worker was still leaving, when there was nothing to interrupt.
      if (signal?.aborted) interrupt();
      else await worker.ready;
      if (signal?.aborted) throw interrupted();
      if (this.#worker !== worker) throw refusal(503, 'VESK warm voice worker not active');
      return await this.#inTime(
        new Promise<Buffer>((resolve, reject) => {
          this.#waiting = { resolve, reject };
          worker.child.stdin.write(`${JSON.stringify({ op: 'speak', text })}\n`);
        }),
        'VESK custom synthesis exceeded resource timeout',
      );
    } finally {
      signal?.removeEventListener('abort', interrupt);
      this.#isSpeaking = false;
      this.#armIdle();
    }
  }

  #inTime<Value>(work: Promise<Value>, tooLate: string): Promise<Value> {
    const limit = later(this.#options.maxWaitMs ?? 300_000, () =>
      this.#fail(refusal(504, tooLate)),
    );
    return work.finally(() => clearTimeout(limit));
  }

  /**
   * A warm-up and the first request wait for the same boot. Were the warm-up to arm the timer then,
   * the worker would be stopped under that request.
   */
  #armIdle(): void {
    clearTimeout(this.#idle);
    if (this.#isSpeaking || !this.#worker?.isReady) return;
    this.#idle = later(this.#options.idleTimeoutMs ?? 180_000, () => this.#stop());
  }

  /** The current worker or a new one, which may still be loading. */
  async #start(): Promise<Worker> {
    // Two models at once would not fit into memory.
    while (this.#stopping && !this.#closed) await this.#stopping;
    if (this.#closed) throw refusal(503, 'VESK voice session closed');
    if (this.#worker) return this.#worker;

    const child = this.#spawn();
    const ready = this.#inTime(
      new Promise<void>((resolve, reject) => {
        this.#starting = { resolve, reject };
      }),
      'Trained VESK model startup timeout',
    );
    // A cancelled request doesn't wait for `ready`, whose failure would then be an unhandled
    // rejection.
    ready.catch(() => undefined);
    const worker: Worker = { child, ready, isReady: false, recordings: 0 };
    this.#worker = worker;
    this.#listenTo(worker);
    return worker;
  }

  #spawn(): Child {
    const { environment, spawnProcess = startChild } = this.#options;
    const unavailable = refusal(503, 'VESK resident voice worker unavailable');
    const command = trainedWorkerCommand(RESIDENT_WORKER, this.#options);
    if (!command) throw unavailable;
    const wanted = readSetting('VESK_CUSTOM_TTS_CPU_THREADS', environment);
    const VESK_CUSTOM_TTS_CPU_THREADS = ['2', '3', '4'].includes(wanted) ? wanted : '2';
    const env = { ...command.env, ...OFFLINE_ON_THE_CPU, VESK_CUSTOM_TTS_CPU_THREADS };
    try {
      return spawnProcess({ ...command, env });
    } catch {
      throw unavailable;
    }
  }

  /** What a worker does after it was stopped changes nothing. */
  #listenTo(worker: Worker): void {
    const { child } = worker;
    const isCurrent = (): boolean => this.#worker === worker;
    const ingest = createFrameReader();
    const lost = (error: Error): void => {
      if (!isCurrent()) return;
      this.#worker = null;
      this.#rejectPending(error);
    };
    child.on('error', () => lost(refusal(503, 'VESK resident voice child unavailable')));
    // Not 'exit': the frame that says why it ended may still be in the pipe then.
    child.on('close', () => lost(stoppedUnexpectedly()));
    child.stdout.on('data', (bytes: Buffer) => {
      if (!isCurrent()) return;
      try {
        for (const frame of ingest(bytes)) {
          if (isCurrent()) this.#handleFrame(worker, frame);
        }
      } catch (error) {
        if (isCurrent()) this.#fail(error);
      }
    });
    child.stderr.on('data', (bytes: Buffer) => {
      const seconds = TIMING_LINE.exec(bytes.toString('latin1'))?.[1];
      if (seconds && isCurrent()) this.#metrics.lastSynthesisSeconds = Number(seconds);
    });
  }

  /** Throws what ends the worker. */
  #handleFrame(worker: Worker, { kind, body }: Frame): void {
    if (kind === 'VBYE') throw stoppedUnexpectedly();
    if (kind === 'VWAV') return this.#deliver(worker, body);
    const fields = fieldsOf(parseJson(body.toString('utf8')));
    if (kind === 'VRDY') return this.#admit(worker, fields);

    const reason = cutText(textOf(fields.reason), 90) || 'VESK voice worker error';
    if (this.#starting) throw refusal(503, `VESK model failed to load: ${reason}`);
    const error = refusal(503, `Trained VESK: ${reason}`);
    // The worker ends after this one, and the next request must not be written to it meanwhile.
    if (reason === 'MemoryError') throw error;
    this.#rejectPending(error);
  }

  #admit(worker: Worker, fields: Readonly<Record<string, unknown>>): void {
    const pin = readSetting('VESK_TRAINED_MANIFEST_SHA256', this.#options.environment);
    const Pinned = is.object({
      model: is.oneOf(TRAINED_VESK_VOICE_ID),
      isProductionApproved: is.oneOf(false),
      manifest_sha256: pin ? is.oneOf(pin) : is.oneOf(),
    });
    demand(Pinned, fields, 502, 'Unapproved VESK voice worker identity or model manifest');
    const metrics = this.#metrics;
    metrics.model = TRAINED_VESK_VOICE_ID;
    metrics.loadSeconds = numberOr(fields.load_seconds, metrics.loadSeconds);
    metrics.cpuThreads = numberOr(fields.cpu_threads, metrics.cpuThreads);
    worker.isReady = true;
    this.#starting?.resolve();
    this.#starting = null;
  }

  #deliver(worker: Worker, audio: Buffer): void {
    verifyPCM16WAV(audio);
    if (!this.#waiting) throw refusal(502, 'Unsolicited VESK audio not authorized');
    this.#waiting.resolve(audio);
    this.#waiting = null;
    this.#metrics.completed += 1;
    worker.recordings += 1;
    if (worker.recordings >= RECORDINGS_PER_WORKER) this.#stop();
  }

  #rejectPending(error: unknown): void {
    this.#starting?.reject(error);
    this.#waiting?.reject(error);
    this.#starting = null;
    this.#waiting = null;
  }

  #fail(error: unknown): void {
    this.#rejectPending(error);
    this.#stop();
  }

  /** Asks the worker to leave, and kills one that is too busy to read that. */
  #stop(): void {
    clearTimeout(this.#idle);
    const child = this.#worker?.child;
    this.#worker = null;
    if (!child) return;
    this.#stopping = new Promise<void>((resolve) => {
      const timers = [
        later(KILL_AFTER_MS, () => stopChild(child)),
        later(GIVE_UP_AFTER_MS, resolve),
      ];
      child.once('close', () => {
        for (const timer of timers) clearTimeout(timer);
        resolve();
      });
      child.stdin.end(`${JSON.stringify({ op: 'stop' })}\n`);
    }).finally(() => {
      this.#stopping = null;
    });
  }
}
