// Starts `hurried-node.ts` on a data folder and talks to it.

import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Environment } from '../../node-runtime/common/settings.js';
import type { Answer } from './accounts.js';
import type { Observation } from './hurried-node.js';
import { programFile } from './program.js';

/** The node answered, but not with a success. */
export class Refused extends Error {}

export function forkNode(t: TestContext, root: string, settings: Environment = {}) {
  const env = {
    WOVENT_ENGINES_DIR: join(root, 'engines'),
    ...settings,
    COLLAB_DATA_DIR: root,
    PORT: '0',
  };
  const child = fork(programFile('tests/support/hurried-node'), {
    env,
    execArgv: [],
    silent: true,
  });
  t.after(() => void child.kill('SIGKILL'));
  let log = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on('data', (text) => {
      log += String(text);
    });
  }
  const exit = once(child, 'exit') as Promise<[code: number | null, signal: string | null]>;

  async function nextMessage<Value>(): Promise<Value> {
    const message = await Promise.race([once(child, 'message'), exit.then(() => null)]);
    if (!message) throw new Error(`The node has ended: ${log}`);
    return message[0] as Value;
  }

  const address = nextMessage<number>().then((port) => `http://127.0.0.1:${port}`);
  // The process may be killed before anybody awaits the address.
  address.catch(() => undefined);

  async function ask<Value>(question: string): Promise<Value> {
    await address;
    child.send(question);
    return nextMessage<Value>();
  }

  async function call(path: string, token: string, body?: object, headers = {}): Promise<Answer> {
    const response = await fetch(`${await address}${path}`, {
      headers: { authorization: `Bearer ${token}`, ...headers },
      ...(body && { method: 'POST', body: Buffer.isBuffer(body) ? body : JSON.stringify(body) }),
    });
    const answer = (await response.json()) as Answer;
    if (!response.ok) throw new Refused(`${response.status} ${path}: ${String(answer.error)}`);
    return answer;
  }

  return {
    address,
    /** A POST when there is a body: bytes as they are, anything else as JSON. */
    call,
    log: () => log,
    observe: () => ask<Observation>('observe'),

    /** Completes with what `close` left running or open, once the process has ended by itself. */
    async close(): Promise<readonly string[]> {
      const leftovers = await ask<string[]>('close');
      child.disconnect();
      await exit;
      return leftovers;
    },

    /** Fails when the process had ended for a reason of its own. */
    async kill(): Promise<void> {
      child.kill('SIGKILL');
      const [code] = await exit;
      if (code !== null && process.platform !== 'win32') throw new Error(`The node ended: ${log}`);
    },
  };
}

export type NodeProcess = ReturnType<typeof forkNode>;
