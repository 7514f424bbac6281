// Has the node speak something: queues the job, waits for it, compares the voice, plays the recording
// and cancels the job. Whatever a page no longer wants is never played, however late it arrives.

import { fieldsOf } from '../common/fields.js';
import { textOf } from '../common/text.js';
import { pause as pauseByTimer } from '../ui/pause.js';
import { type PlaybackEnd, playRecording } from './narration/player.js';
import type { NarrationService } from './narration/service.js';

export { type NarrationService, narrationService } from './narration/service.js';

const FIRST_POLL_MS = 100;
const DEAD_STATES = new Set(['failed', 'cancelled', 'denied', 'held-for-memory']);

/** The error messages, which each page words for itself. */
interface NarrationTexts {
  /** The node's answer to the request names no job. */
  readonly notAccepted: string;
  /** The job failed without a message of its own. By default, the error names the job's state. */
  readonly failed?: string;
  /** The narration was stopped or abandoned while the node prepared it. */
  readonly interrupted: string;
  /** The narration was stopped or abandoned while the page fetched the recording. */
  readonly interruptedBeforePlayback: string;
  readonly notReady: string;
  /** The job's voice is not the expected one. */
  readonly voiceChanged?: string;
}

export interface NarrationRequest {
  readonly service: NarrationService;
  /** Whether member and organization are still the ones it was asked for. */
  readonly isCurrent: () => boolean;
  /** Polls begin quickly and slow down to `intervalMs`; all of them take `polls` such intervals. */
  readonly patience: { readonly polls: number; readonly intervalMs: number };
  readonly texts: NarrationTexts;
  /** Runs before the job is queued. Any other voice than the one it names is refused. */
  readonly expectVoice?: () => Promise<string>;
  /** For a page that hears nothing until the narration has ended; see `playRecording`. */
  readonly endsOnPause?: boolean;
}

export interface Narration {
  /** The label of the voice that speaks; empty when the node gave none. */
  readonly voice: string;
  readonly ended: Promise<PlaybackEnd>;
}

export interface Narrator {
  /** Stops the previous narration, and completes once this one sounds. */
  speak(request: NarrationRequest): Promise<Narration>;
  stop(): void;
}

/** A narration was stopped, replaced by another, or left behind by a change of organization. */
export class NarrationInterrupted extends Error {
  /** Whether it was stopped because the same narrator began a newer one, which reports for itself. */
  readonly isReplaced: boolean;

  constructor(message: string, isReplaced: boolean) {
    super(message);
    this.isReplaced = isReplaced;
  }
}

type Pause = (ms: number, signal: AbortSignal) => Promise<void>;

function* pollDelays({ polls, intervalMs }: NarrationRequest['patience']): Generator<number> {
  let left = polls * intervalMs;
  for (let delay = FIRST_POLL_MS; left > 0; delay *= 2) {
    const next = Math.min(delay, intervalMs, left);
    left -= next;
    yield next;
  }
}

// The node answers a repeated request with the same job while that is live. So a cancellation that
// is still on its way would end the next narration of the same words. The narrators of a page share
// this variable for that reason.
let cancellations: Promise<unknown> = Promise.resolve();

/** All that are being prepared or sound, whichever part of the page has asked for them. */
const narrations = new Set<AbortController>();

/** Stops them. An open microphone would take VESK's words for those of the member. */
export function silenceVESK(): void {
  for (const run of narrations) run.abort();
}

export function createNarrator({
  pause = pauseByTimer,
}: {
  readonly pause?: Pause;
} = {}): Narrator {
  let latest: AbortController | undefined;

  async function narrate(request: NarrationRequest, run: AbortController): Promise<Narration> {
    const { service, texts, endsOnPause = false } = request;
    const { signal } = run;
    const isWanted = (): boolean => !signal.aborted && request.isCurrent();

    /** Waits for a step. If the narration is no longer wanted by then, the step's result or failure is ignored. */
    async function whileWanted<Value>(step: Promise<Value>, text = texts.interrupted) {
      await step.catch(() => {});
      if (!isWanted()) throw new NarrationInterrupted(text, latest !== run);
      return step;
    }

    async function queue() {
      const queued = service.queue().then(fieldsOf);
      signal.addEventListener('abort', () => {
        const cancelled = queued.then(({ jobId }) => jobId && service.cancel?.(textOf(jobId)));
        cancellations = Promise.allSettled([cancellations, cancelled]);
      });
      return whileWanted(queued);
    }

    async function finished(jobId: string, queued: Readonly<Record<string, unknown>>) {
      const readStatus = async () => fieldsOf(await whileWanted(service.status(jobId)));
      const delays = pollDelays(request.patience);
      // A job that was ready at once may come without the name of its voice, which its status
      // always has.
      let job = queued.state === 'ready' ? await readStatus() : queued;
      while (job.state !== 'ready') {
        const state = textOf(job.state);
        if (DEAD_STATES.has(state)) throw new Error(textOf(job.message) || texts.failed || state);
        const delay = delays.next();
        if (delay.done) throw new Error(texts.notReady);
        await whileWanted(pause(delay.value, signal));
        job = await readStatus();
      }
      return job;
    }

    const expected = await whileWanted(request.expectVoice?.() ?? Promise.resolve(''));
    await whileWanted(cancellations);
    const queued = await queue();
    const jobId = textOf(queued.jobId);
    if (jobId === '') throw new Error(texts.notAccepted);
    const voice = textOf((await finished(jobId, queued)).voice);
    if (expected !== '' && voice !== expected) {
      throw new Error(texts.voiceChanged ?? 'VESK voice model identity changed before playback');
    }
    const recording = await whileWanted(service.audio(jobId), texts.interruptedBeforePlayback);
    const playback = playRecording(recording, isWanted, { endsOnPause });
    signal.addEventListener('abort', playback.stop);
    await whileWanted(playback.started, texts.interruptedBeforePlayback);
    return { voice, ended: playback.ended.finally(() => run.abort()) };
  }

  return {
    async speak(request) {
      latest?.abort();
      const run = new AbortController();
      latest = run;
      narrations.add(run);
      run.signal.addEventListener('abort', () => narrations.delete(run));
      try {
        return await narrate(request, run);
      } catch (error) {
        run.abort();
        throw error;
      }
    },
    stop: () => latest?.abort(),
  };
}
