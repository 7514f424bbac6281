// The node's narration services as a page sees them. All four have the same routes below their base.

import { bearer, callNode, send } from '../../ui/node-calls.js';

export interface NarrationService {
  /** Answers `jobId` and `state`. */
  queue(): Promise<unknown>;
  /** Answers `state`, `message` and `voice`. */
  status(jobId: string): Promise<unknown>;
  audio(jobId: string): Promise<Blob>;
  /** A report's narration can't be cancelled. */
  cancel?(jobId: string): Promise<unknown>;
}

/** The recording of a successful WAV reply; any other fails with the given message. */
export async function readRecording(response: Response, denied: string): Promise<Blob> {
  const isWav = /^audio\/wav/i.test(response.headers.get('content-type') ?? '');
  if (!response.ok || !isWav) throw new Error(denied);
  return response.blob();
}

export function narrationService({
  base,
  body,
  token,
  audioDenied,
  canCancel = true,
}: {
  /** The route that queues a job. */
  readonly base: string;
  readonly body: unknown;
  /** Every call uses this one, so a job is never asked about or cancelled as somebody else. */
  readonly token: string;
  readonly audioDenied: string;
  readonly canCancel?: boolean;
}): NarrationService {
  const pathOf = (jobId: string): string => `${base}/${encodeURIComponent(jobId)}`;
  const cancel = (jobId: string) => callNode(pathOf(jobId), { method: 'DELETE', token });
  return {
    queue: () => callNode(base, { method: 'POST', token, body }),
    status: (jobId) => callNode(pathOf(jobId), { token }),
    audio: async (jobId) =>
      readRecording(await send(`${pathOf(jobId)}/audio`, { headers: bearer(token) }), audioDenied),
    ...(canCancel ? { cancel } : {}),
  };
}
