// A whole node on a folder of its own, with an organization and its members, for tests over HTTP.

import { existsSync } from 'node:fs';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { replaceFile } from '../../node-runtime/common/files.js';
import type { Environment } from '../../node-runtime/common/settings.js';
import { startNode } from '../../server.js';
import { type Answer, PASSWORD } from './accounts.js';
import { freePort } from './free-port.js';

type Members = Readonly<
  Record<'id' | 'owner' | 'admin' | 'editor' | 'viewer' | 'stranger', string>
>;

/**
 * The organizations that this test file has founded, by their kind, each with the accounts file as it
 * was then. Five passwords take half a second to hash, so the next node starts from that file.
 */
const founded = new Map<string, { readonly members: Members; readonly accounts: Buffer }>();

export async function startTestNode(t: TestContext, settings: Environment = {}) {
  const root = await mkdtemp(join(tmpdir(), 'wovent-node-'));
  // Whatever model the user has set up stays out of the tests.
  const environment = {
    WOVENT_ENGINES_DIR: join(root, 'engines'),
    ...settings,
    COLLAB_DATA_DIR: root,
    PORT: String(await freePort()),
  };
  let node = await startNode(environment);
  t.after(async () => {
    await node.close();
    await rm(root, { recursive: true });
  });
  const address = `http://127.0.0.1:${node.port}`;

  /** Stops the node, does something with its folder, and starts it again on the same address. */
  async function restart(meanwhile: () => Promise<unknown>, start = startNode): Promise<void> {
    await node.close();
    await meanwhile();
    node = await start(environment);
  }

  /** One request with a member's token; the answer's body stays unread. */
  const ask = (
    method: string,
    path: string,
    token: string,
    body?: string | Uint8Array,
    headers: Readonly<Record<string, string>> = {},
    signal: AbortSignal | null = null,
  ): Promise<Response> =>
    fetch(`${address}${path}`, {
      method,
      signal,
      headers: { authorization: `Bearer ${token}`, ...headers },
      body: (body ?? null) as Exclude<RequestInit['body'], undefined>,
    });

  async function call(method: string, path: string, token: string, body?: object): Promise<Answer> {
    const response = await ask(method, path, token, body && JSON.stringify(body));
    const answer = (await response.json()) as Answer;
    if (!response.ok) throw new Error(`${method} ${path}: ${String(answer.error)}`);
    return answer;
  }

  /** Registers somebody; completes with their session token. */
  async function register(name: string): Promise<string> {
    const email = `${name}@example.org`;
    const body = { email, password: PASSWORD, displayName: `${name} Example` };
    return String((await call('POST', '/api/auth/register', '', body)).token);
  }

  /** An organization with one member of each role, by role, and a stranger. */
  async function foundOrganization(kind = 'organization'): Promise<Members> {
    const file = join(root, 'wovent-accounts.json');
    const isFresh = !existsSync(file);
    const earlier = isFresh && founded.get(kind);
    if (earlier) {
      await replaceFile(file, earlier.accounts);
      return earlier.members;
    }
    const owner = await register('owner');
    const { organization } = await call('POST', '/api/orgs', owner, { name: 'Rowing club', kind });
    const { id } = organization as { readonly id: string };
    const admit = async (role: string): Promise<string> => {
      const token = await register(role);
      const { code } = await call('POST', `/api/orgs/${id}/invitations`, owner, {});
      await call('POST', '/api/invitations/redeem', token, { code });
      const { user } = await call('GET', '/api/auth/me', token);
      const { id: userId } = user as { readonly id: string };
      await call('PATCH', `/api/orgs/${id}/members/${userId}`, owner, { role });
      return token;
    };
    const members = {
      id,
      owner,
      admin: await admit('admin'),
      editor: await admit('editor'),
      viewer: await admit('viewer'),
      stranger: await register('stranger'),
    };
    if (isFresh) founded.set(kind, { members, accounts: await readFile(file) });
    return members;
  }

  return { root, address, listRoutes: () => node.routes(), ask, call, restart, foundOrganization };
}

/** The status and the message of a refusal. */
export const refused = async (response: Response): Promise<readonly unknown[]> => [
  response.status,
  ((await response.json()) as Answer).error,
];
