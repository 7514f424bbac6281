// A voice that speaks when a test lets it, and what a page hands back of an answer.

import type { Voice } from '../../node-runtime/voice/voice.js';
import { joinRecordings } from '../../node-runtime/voice/wav.js';
import type { ExecutorResult } from '../../node-runtime/workforce/agent-executor.js';

export const VESK = { name: 'VESK', managementRole: 'universal-ai-manager' };

export const silence = (bytes = 48_000, sampleRate = 24_000): Buffer =>
  joinRecordings([{ sampleRate, frames: Buffer.alloc(bytes) }]);

export interface Synthesis {
  readonly text: string;
  readonly signal: AbortSignal | undefined;
  readonly finish: (audio?: Buffer) => void;
  readonly fail: (error: Error) => void;
}

export function scriptedVoice(changed: Partial<Voice> = {}) {
  const calls: Synthesis[] = [];
  const voice: Voice = {
    label: 'Test voice',
    readiness: async () => ({ available: true, reason: 'Ready' }),
    synthesize: (text, { signal } = {}) =>
      new Promise((resolve, fail) => {
        calls.push({ text, signal, fail, finish: (audio = silence()) => resolve(audio) });
      }),
    ...changed,
  };
  return { voice, calls };
}

export const handedBack = (result: ExecutorResult) => ({
  employeeId: result.employeeId,
  response: result.response,
  model: result.model,
  sourceHashes: result.sourceHashes,
  executionReceipt: result.executionReceipt,
  signed: result.nodeSignedReceipt,
});
