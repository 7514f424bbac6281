// The jobs of one narration service: spoken one at a time, kept in memory for a while, and found
// only by the member who asked for them.

import { randomUUID } from 'node:crypto';
import { cutText, messageOf } from '../../public/common/text.js';
import type { CallerRequest, WorkspacePrincipal } from '../accounts/auth-service/principals.js';
import { refusal } from '../common/refusal.js';
import { type Authorize, type MemberRule, memberCheck } from './member-check.js';
import type { Voice } from './voice.js';
import { isWav } from './wav.js';

/** How many finished recordings a service keeps. A list shows no more jobs than these. */
const MOST_RECORDINGS = 15;

type VoiceJobState = 'pending' | 'running' | 'ready' | 'failed' | 'cancelled' | 'held-for-memory';

export interface VoiceJob {
  readonly id: string;
  readonly organizationId: string;
  readonly userId: string;
  /**
   * Identifies what the job speaks, so that asking for it again gives the same job. Undefined where
   * each request gets a job of its own.
   */
  readonly source: string | undefined;
  readonly createdAt: number;
  readonly controller: AbortController;
  state: VoiceJobState;
  message: string;
  audio: Buffer | null;
}

/** What every narration service is handed. */
export interface NarrationOptions {
  readonly authorize: Authorize;
  readonly voice: Voice;
  readonly clock?: () => number;
}

/** What tells one service from another. */
interface NarrationRules {
  readonly member: MemberRule;
  /** How many jobs may be pending or running, over all members and organizations. */
  readonly places: number;
  readonly keptMs: number;
  /** A job's message in each state; `failed` is for a failure that has none of its own. */
  readonly messages: Readonly<Record<'pending' | 'running' | 'ready' | 'failed', string>>;
  readonly longestFailure?: number;
  readonly failedState?: (message: string) => VoiceJobState;
  readonly refusals: {
    readonly full: string;
    readonly unknown: string;
    readonly notReady: string;
    readonly invalidAudio?: string;
  };
}

const isWaiting = ({ state }: VoiceJob): boolean => state === 'pending' || state === 'running';
const isAlive = (job: VoiceJob): boolean => isWaiting(job) || job.state === 'ready';

export const belongsTo = (
  entry: Pick<VoiceJob, 'organizationId' | 'userId'>,
  { organizationId, userId }: WorkspacePrincipal,
): boolean => entry.organizationId === organizationId && entry.userId === userId;

export function createNarrationJobs(options: NarrationOptions, rules: NarrationRules) {
  const { authorize, voice, clock = Date.now } = options;
  const { messages, refusals, longestFailure = Infinity } = rules;
  const checkMember = memberCheck(authorize, rules.member);
  /** The oldest first. */
  const jobs = new Map<string, VoiceJob>();
  let chain: Promise<void> = Promise.resolve();

  function forget(job: VoiceJob): void {
    jobs.delete(job.id);
    job.controller.abort();
  }

  /** The member check, with which every call begins; it also clears stale jobs away. */
  async function admit(request: CallerRequest, organizationId: string) {
    const member = await checkMember(request, organizationId);
    const oldest = clock() - rules.keptMs;
    for (const job of jobs.values()) {
      if (job.createdAt < oldest && job.state !== 'running') forget(job);
    }
    return member;
  }

  async function record(text: string, signal: AbortSignal): Promise<Partial<VoiceJob>> {
    try {
      const audio = await voice.synthesize(text, { signal });
      if (!isWav(audio))
        throw new Error(refusals.invalidAudio ?? 'Invalid verified voice recording');
      return { state: 'ready', message: messages.ready, audio };
    } catch (error) {
      const message = cutText(messageOf(error) || messages.failed, longestFailure);
      return { state: rules.failedState?.(message) ?? 'failed', message };
    }
  }

  async function speak(job: VoiceJob, text: string): Promise<void> {
    const { signal } = job.controller;
    if (signal.aborted) return;
    Object.assign(job, { state: 'running', message: messages.running });
    const outcome = await record(text, signal);
    if (signal.aborted) return;
    Object.assign(job, outcome);
    const recorded = [...jobs.values()].filter(({ audio }) => audio !== null);
    for (const old of recorded.slice(0, -MOST_RECORDINGS)) forget(old);
  }

  /** The member's own jobs, the newest first. */
  const jobsOf = (member: WorkspacePrincipal): VoiceJob[] =>
    [...jobs.values()].filter((job) => belongsTo(job, member)).reverse();

  /**
   * Queues a text, or answers the job that this source has already. Pages cancel a job once it has
   * played, so a job that is over never counts: nothing could be heard twice.
   */
  function start(member: WorkspacePrincipal, text: string, source?: string) {
    const earlier = source && jobsOf(member).find((job) => job.source === source && isAlive(job));
    if (earlier) return { jobId: earlier.id, state: earlier.state };
    if ([...jobs.values()].filter(isWaiting).length >= rules.places) {
      throw refusal(429, refusals.full);
    }
    const job: VoiceJob = {
      id: randomUUID(),
      organizationId: member.organizationId,
      userId: member.userId,
      source,
      createdAt: clock(),
      controller: new AbortController(),
      state: 'pending',
      message: messages.pending,
      audio: null,
    };
    jobs.set(job.id, job);
    chain = chain.then(() => speak(job, text));
    return { jobId: job.id, state: job.state };
  }

  async function find(request: CallerRequest, organizationId: string, jobId: string) {
    const member = await admit(request, organizationId);
    const job = jobs.get(jobId);
    if (!job || !belongsTo(job, member)) throw refusal(404, refusals.unknown);
    return job;
  }

  /** Makes an operation that says how far a job is, and this about the service's recordings. */
  const telling =
    <About extends object>(about: About) =>
    async (request: CallerRequest, organizationId: string, jobId: string) => {
      const { state, message } = await find(request, organizationId, jobId);
      return { organizationId, jobId, state, message, ...about };
    };

  async function audio(request: CallerRequest, organizationId: string, jobId: string) {
    const job = await find(request, organizationId, jobId);
    if (!job.audio) throw refusal(409, refusals.notReady);
    return job.audio;
  }

  /**
   * Makes an operation that cancels a job and drops its audio. A job that is over stays as it is.
   */
  const cancelling =
    (message: string) => async (request: CallerRequest, organizationId: string, jobId: string) => {
      const job = await find(request, organizationId, jobId);
      if (isAlive(job)) {
        Object.assign(job, { state: 'cancelled', message, audio: null });
        job.controller.abort();
      }
      return { organizationId, jobId, state: job.state };
    };

  return { admit, start, find, telling, audio, cancelling, jobsOf };
}
