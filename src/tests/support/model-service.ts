// A chat-completions service on loopback whose behaviour a test sets.

import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import type { TestContext } from 'node:test';

export interface ModelCall {
  readonly headers: IncomingHttpHeaders;
  readonly body: { readonly messages: readonly { readonly content: string }[] };
  /** The user message. */
  readonly asked: { readonly task: string; readonly [field: string]: unknown };
}

export type ModelBehaviour = (response: ServerResponse, call: ModelCall) => unknown;

/** The model says this text, whatever it is. */
export const saying =
  (content: string): ModelBehaviour =>
  (response) =>
    response.end(JSON.stringify({ choices: [{ message: { content } }] }));

export const answering = (answer: string, citedEvidenceIds: readonly unknown[] = []) =>
  saying(JSON.stringify({ answer, citedEvidenceIds }));

/** Sends until the caller goes away. */
export const flooding: ModelBehaviour = (response) => {
  const more = (): boolean => response.write('x'.repeat(65_536));
  response.on('drain', more);
  more();
};

export async function startModelService(t: TestContext) {
  const calls: ModelCall[] = [];
  const server = createServer((request, response) => {
    void json(request).then((value) => {
      const body = value as ModelCall['body'];
      const asked = JSON.parse(body.messages[1]?.content ?? '') as ModelCall['asked'];
      const call = { headers: request.headers, body, asked };
      calls.push(call);
      return service.behaviour(response, call);
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const stop = (): void => server.close().closeAllConnections();
  t.after(stop);
  const endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/chat/completions`;
  const service = {
    endpoint,
    /** What makes a node think with this service. */
    environment: {
      TELK_MODEL_ROUTE: 'professional-service',
      TELK_MODEL_ENDPOINT: endpoint,
      TELK_MODEL_NAME: 'test-model',
      TELK_MODEL_OWNER_APPROVED: '1',
    },
    calls,
    behaviour: answering('A draft.'),
    stop,
  };
  return service;
}
