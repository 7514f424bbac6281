// What the narration services know of a voice. The root chooses the voices once (`voices.ts`).

import { availableMemory } from '../workforce/local-adapter/installed-model.js';

/** Completes with one whole WAV file, or fails with a refusal that says why. */
export type Synthesizer = (
  text: string,
  options?: { readonly signal?: AbortSignal | undefined },
) => Promise<Buffer>;

/** Whether a voice could speak now. Each kind of voice adds what it has looked at. */
interface VoiceReadiness {
  readonly available: boolean;
  readonly reason: string;
  readonly [detail: string]: unknown;
}

export interface Voice {
  /** The name under which pages show it. */
  readonly label: string;
  readonly synthesize: Synthesizer;
  readonly readiness: () => Promise<VoiceReadiness>;
  /** A trained voice on trial, which nobody has approved for everyday use. */
  readonly trainedModel?: boolean;
}

/** An owner's speech engine starts only with this much memory to spare. */
export const REQUIRED_FREE_MEMORY_MB = 3500;
/** The exit code of a speech worker that stopped for want of memory. */
export const EXIT_LOW_MEMORY = 75;
/** The most that a speech worker may hand back. */
export const MOST_AUDIO_BYTES = 25_000_000;

export const freeMemoryMB = (): number => Math.floor(availableMemory() / 1_048_576);
