// The routes that every narration service has: queue a job, ask how it stands, fetch its audio.

import type { IncomingMessage, ServerResponse } from 'node:http';
import type { CallerRequest } from '../accounts/auth-service/principals.js';
import { PRIVATE_HEADERS } from '../common/http.js';
import { refusal } from '../common/refusal.js';
import { type Guard, guard, type Route, route, withStatus } from '../http/route.js';

type JobCall<Answer> = (
  request: CallerRequest,
  organizationId: string,
  jobId: string,
) => Promise<Answer>;

export interface Narration {
  readonly queue: (
    request: CallerRequest,
    organizationId: string,
    body: unknown,
  ) => Promise<object>;
  readonly status: JobCall<object>;
  readonly audio: JobCall<Buffer>;
  readonly cancel?: JobCall<object>;
  readonly list?: (request: CallerRequest, organizationId: string) => Promise<object>;
}

/** Whether a request was made on the owner's machine, or came through the voice gateway. */
export type VoiceAccess = (request: IncomingMessage) => boolean;

export const voiceGateway = (admits: VoiceAccess, text: string): Guard =>
  guard.check(({ request }) => {
    if (!admits(request)) throw refusal(403, text, 'OWNER_LOCAL_ONLY');
  });

function sendAudio(response: ServerResponse, status: number, bytes: Buffer, headers = {}): void {
  response.writeHead(status, {
    ...PRIVATE_HEADERS,
    'content-type': 'audio/wav',
    'content-length': bytes.length,
    ...headers,
  });
  response.end(bytes);
}

/** Serves one range that counts from the start, which is all that a player asks for. */
function sendRange(response: ServerResponse, wav: Buffer, range: string | undefined): void {
  const headers = { 'accept-ranges': 'bytes' };
  if (!range) return sendAudio(response, 200, wav, headers);
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(range) ?? [];
  const first = Number(from);
  const last = Math.min(to ? Number(to) : Infinity, wav.length - 1);
  if (from === undefined || first > last) {
    response.writeHead(416, { 'content-range': `bytes */${wav.length}` }).end();
    return;
  }
  sendAudio(response, 206, wav.subarray(first, last + 1), {
    ...headers,
    'content-range': `bytes ${first}-${last}/${wav.length}`,
  });
}

/** The guards say from where a request may come; who may ask, the service checks itself. */
export function narrationRoutes(
  service: Narration,
  family: {
    readonly path: `/api/${'ai' | 'ai-bridge'}/orgs/{organizationId}/${string}`;
    readonly guards: readonly Guard[];
    readonly unsupported: string;
    readonly bodyLimit: number;
    readonly ranges?: boolean;
  },
): readonly Route[] {
  const { list, cancel } = service;
  const shared = { guards: family.guards, otherMethods: { refuse: family.unsupported } };
  // The type leaves out the fixed parts of the path. It tells the router which id the path
  // contains.
  const path = family.path as '{organizationId}';
  return [
    route({
      ...shared,
      path,
      methods: list ? ['GET', 'POST'] : ['POST'],
      body: { limit: family.bodyLimit },
      serve: async ({ request, ids, body }) =>
        list && request.method === 'GET'
          ? list(request, ids.organizationId)
          : withStatus(202, await service.queue(request, ids.organizationId, body)),
    }),
    route({
      ...shared,
      path: `${path}/{jobId}`,
      methods: cancel ? ['GET', 'DELETE'] : ['GET'],
      serve({ request, ids }) {
        const call = cancel && request.method === 'DELETE' ? cancel : service.status;
        return call(request, ids.organizationId, ids.jobId);
      },
    }),
    route({
      ...shared,
      path: `${path}/{jobId}/audio`,
      methods: ['GET'],
      async serve({ request, response, ids }) {
        const wav = await service.audio(request, ids.organizationId, ids.jobId);
        if (family.ranges) sendRange(response, wav, request.headers.range);
        else sendAudio(response, 200, wav);
      },
    }),
  ];
}
