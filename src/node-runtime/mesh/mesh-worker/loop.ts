import { setTimeout } from 'node:timers/promises';
import { is } from '../../../public/common/shapes.js';
import { cutText, messageOf, oneLine } from '../../../public/common/text.js';
import { logFailure } from '../../common/log.js';
import type { WorkerClient } from './client.js';

interface LoopOptions {
  readonly client: Pick<WorkerClient, 'heartbeat' | 'executeOne'>;
  /** The free memory in MB. */
  readonly freeRam?: () => number;
  readonly modelReady?: () => boolean | Promise<boolean>;
  /** Ends the loop after the cycle that is running, so that a stop loses no job. */
  readonly signal?: AbortSignal;
  readonly pollMs?: number;
  readonly wait?: (milliseconds: number) => Promise<unknown>;
  readonly log?: (line: string) => void;
}

export async function workerLoop({
  client,
  freeRam = () => 0,
  modelReady = () => false,
  signal = new AbortController().signal,
  pollMs = 5000,
  wait = setTimeout,
  log = logFailure,
}: LoopOptions): Promise<void> {
  if (!is.number({ min: 1000, max: 300_000 })(pollMs)) {
    throw new Error('Invalid worker poll interval');
  }
  for (let isFirst = true; !signal.aborted; isFirst = false) {
    if (!isFirst) await wait(pollMs);
    if (signal.aborted) return;
    try {
      await client.heartbeat({ availableRamMb: freeRam(), modelReady: await modelReady() });
      if (await modelReady()) await client.executeOne();
    } catch (error) {
      log(`Wovent mesh worker job held: ${cutText(oneLine(messageOf(error)), 200)}`);
    }
  }
}
