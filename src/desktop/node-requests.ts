// What the shell asks of its node over plain HTTP.

import { get } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../public/common/text.js';
import { nodeBase } from './addresses.js';

interface NodeRequest {
  readonly headers?: Readonly<Record<string, string>>;
  /** How long the node may stay silent, and the error message when it does for longer. */
  readonly silence: readonly [ms: number, message: string];
  readonly size?: readonly [mostBytes: number, message: string];
}

export const getFromNode = (
  address: string,
  {
    headers = {},
    silence: [timeout, tooSlow],
    size: [mostBytes, tooLarge] = [Infinity, ''],
  }: NodeRequest,
): Promise<{ readonly status: number; readonly body: string }> =>
  new Promise((resolve, reject) => {
    const abort = (message: string): void => {
      reject(new Error(message));
      request.destroy();
    };
    const request = get(address, { headers, timeout, agent: false }, (response) => {
      const parts: Buffer[] = [];
      let length = 0;
      response.on('data', (part: Buffer) => {
        length += part.length;
        if (length > mostBytes) abort(tooLarge);
        else parts.push(part);
      });
      response.on('error', reject).on('end', () => {
        resolve({ status: response.statusCode ?? 0, body: Buffer.concat(parts).toString() });
      });
    });
    request.on('error', reject).on('timeout', () => abort(tooSlow));
  });

export async function waitForHealth(
  port: number,
  options: { readonly attempts?: number; readonly signal?: AbortSignal } = {},
): Promise<void> {
  const { attempts = 180, signal } = options;
  let issue = 'health check not ready';
  for (let attempt = 0; attempt < attempts; attempt += 1) {
    try {
      const { status } = await getFromNode(`${nodeBase(port)}/api/health`, {
        silence: [2500, 'Health-check socket timeout'],
      });
      if (status === 200) return;
      issue = 'HTTP status was not 200';
    } catch (error) {
      issue = messageOf(error);
    }
    await sleep(150, undefined, { signal });
  }
  throw new Error(`Wovent local workspace relay did not start: ${issue}`);
}
