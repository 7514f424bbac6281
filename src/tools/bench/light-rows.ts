// What the whole node costs before anybody uses it, against an HTTP server that does nothing.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { get } from 'node:http';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createAuthService } from '../../node-runtime/accounts/auth-service.js';
import { INSTALLATION_ROOT } from '../../node-runtime/common/installation.js';
import { until } from '../../tests/support/until.js';
import { median, type Row } from './row.js';
import { foundOrganization } from './sample-organization.js';

const BARE_SERVER = `
import { createServer } from 'node:http';
const server = createServer((request, response) => response.end('{}'));
server.listen(0, '127.0.0.1', () => console.log('http://127.0.0.1:' + server.address().port));`;
const TELLS_MEMORY =
  'data:text/javascript,process.on("message", () => process.send(process.memoryUsage.rss()))';
const STARTS = 15;
/** The last of the four schedulers has its first tick after 12 s. */
const FIRST_TICKS_MS = 14_000;

/** Completes when the program has answered its first request. */
async function start(args: readonly string[], root: string) {
  const env = { ...process.env, COLLAB_DATA_DIR: root, PORT: '0', WOVENT_ENGINES_DIR: root };
  const began = performance.now();
  const child = spawn(process.execPath, args, { env, stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
  const address = await new Promise<string>((resolve, reject) => {
    child.stdout?.once('data', (line) => resolve(/http:\S+/.exec(String(line))?.[0] ?? ''));
    child.once('exit', () => reject(new Error('The server did not start')));
  });
  await once(
    get(`${address}/api/health`, { agent: false }, (answer) => answer.resume()),
    'close',
  );
  return { child, address, tookMs: performance.now() - began };
}

async function stop(child: ChildProcess): Promise<void> {
  child.kill();
  await once(child, 'exit');
}

/** Gives a start and the ticks their work: a monitored room, journals, a mission and a subscription. */
async function useFolder(server: string, root: string): Promise<void> {
  const { token, organizationId } = await foundOrganization(createAuthService(root));
  const node = await start([server], root);
  async function call(path: string, body?: object): Promise<string> {
    const response = await fetch(`${node.address}/api/ai/orgs/${organizationId}/${path}`, {
      headers: { authorization: `Bearer ${token}` },
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
    });
    if (!response.ok) throw new Error(`${path}: ${await response.text()}`);
    return response.text();
  }
  try {
    await call('telk/manager/ensure', {});
    await call('telk/manager', { action: 'monitor' });
    await call('telk/manager', {
      action: 'work',
      objective: 'Get the boats ready for the regatta',
    });
    await call('reports/schedule', { enabled: true, slots: [{ mode: 'morning', at: '00:00' }] });
    const hasEnded = (missions: string) =>
      /"state"/.test(missions) && !/"(queued|running)"/.test(missions);
    await until(async () => hasEnded(await call('telk/missions')));
  } finally {
    await stop(node.child);
  }
}

async function idleMemory(program: string, root: string): Promise<number> {
  const { child } = await start(['--import', TELLS_MEMORY, program], root);
  await sleep(FIRST_TICKS_MS);
  child.send('memory');
  const [bytes] = await once(child, 'message');
  await stop(child);
  return Number(bytes);
}

export async function* lightRows(folder: string): AsyncGenerator<Row> {
  const [root, bare] = [join(folder, 'data'), join(folder, 'bare.mjs')];
  const server = join(INSTALLATION_ROOT, 'server.js');
  await writeFile(bare, BARE_SERVER);
  await useFolder(server, root);

  const startTime = async (program: string): Promise<number> => {
    const { child, tookMs } = await start([program], root);
    await stop(child);
    return tookMs;
  };
  const ratios: number[] = [];
  for (let round = 0; round < STARTS; round += 1) {
    ratios.push((await startTime(server)) / (await startTime(bare)));
  }
  yield {
    title: 'start on a used data folder until the first answer / a bare HTTP server',
    ratio: median(ratios),
    limit: 3,
  };

  const [ours, theirs] = await Promise.all([idleMemory(server, root), idleMemory(bare, root)]);
  yield {
    title: 'memory of an idle node after its first ticks / a bare HTTP server',
    ratio: ours / theirs,
    limit: 2,
  };
}
