// A stand-in on loopback for all outside providers. While it runs, what this process fetches from a
// provider's address arrives there, through the real HTTP client; so it serves a whole node as well.

import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import type { TestContext } from 'node:test';
import { fieldsOf } from '../../public/common/fields.js';
import { answerTo, type ToolCall } from './provider-answers.js';

export const API_KEY = 'never-shown-4711-credential';
const PROVIDER_ADDRESS = /^https:|^http:\/\/127\.0\.0\.1:11434\//;

interface ProviderRequest {
  /** The address at the provider for which the request was meant. */
  readonly url: string;
  readonly headers: IncomingHttpHeaders;
  readonly body: Readonly<Record<string, unknown>>;
}

export type ProviderBehaviour = (response: ServerResponse, request: ProviderRequest) => unknown;

/** Answers in the form of whichever provider was asked. */
export const says =
  (text: string, calls: readonly ToolCall[] = []): ProviderBehaviour =>
  (response, { url }) =>
    response.end(JSON.stringify(answerTo(url, text, calls)));

export const failsWith =
  (status: number, headers = {}): ProviderBehaviour =>
  (response) =>
    response.writeHead(status, headers).end(`{"error":"Incorrect key ${API_KEY}"}`);

export const proposes = (kind: string, title: string, content: string): ToolCall => ({
  name: `wovent_propose_${kind}`,
  input: { title, content },
});

export async function startProviders(t: TestContext) {
  const requests: ProviderRequest[] = [];
  const server = createServer((incoming, response) => {
    void json(incoming).then((body) => {
      const url = decodeURIComponent(incoming.url?.slice(1) ?? '');
      const request = { url, headers: incoming.headers, body: fieldsOf(body) };
      requests.push(request);
      return providers.behaviour(response, request);
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(() => server.close().closeAllConnections());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const send = fetch;
  t.mock.method(globalThis, 'fetch', (url: string, init?: RequestInit) =>
    send(PROVIDER_ADDRESS.test(url) ? `${address}/${encodeURIComponent(url)}` : url, init),
  );

  const providers = {
    requests,
    behaviour: says('Rinse the boats after every outing.'),
    /** Keeps the next request waiting. Completes once it has arrived, with the way to answer it. */
    hold(): Promise<() => void> {
      const before = providers.behaviour;
      return new Promise((resolve) => {
        providers.behaviour = (response, request) => {
          providers.behaviour = before;
          resolve(() => before(response, request));
        };
      });
    },
  };
  return providers;
}
