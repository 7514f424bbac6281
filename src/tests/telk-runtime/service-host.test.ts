import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { programFile, runProgram } from '../support/program.js';

const SERVICE = 'node-runtime/telk-runtime/service-host';
let parent: string;
before(async () => {
  parent = await mkdtemp(join(tmpdir(), 'wovent-service-'));
});
after(() => rm(parent, { recursive: true }));

test('a service that nobody approved, or that others could reach, ends before it touches anything', async () => {
  const approved = {
    TELK_SERVICE_OWNER_APPROVED: '1',
    COLLAB_DATA_DIR: join(parent, 'refused'),
    PORT: '0',
  };
  const unapproved = 'TELK standalone service requires deliberate owner-approved deployment';
  const homeless = 'TELK service needs an explicit existing organization storage root';
  const exposed = 'TELK service will not expose an unprotected HTTP listener';
  const unenrolled = 'Professional inference service enrollment missing';
  const cases: readonly (readonly [Readonly<Record<string, string>>, string])[] = [
    [{ TELK_SERVICE_OWNER_APPROVED: 'true' }, unapproved],
    [{ COLLAB_DATA_DIR: '' }, homeless],
    [{ COLLAB_DATA_DIR: 'data' }, homeless],
    [{ HOST: '0.0.0.0' }, exposed],
    [{ HOST: '::1' }, exposed],
    [{ TELK_MODEL_ROUTE: 'professional-service', TELK_MODEL_OWNER_APPROVED: 'yes' }, unenrolled],
  ];
  await Promise.all(
    cases.map(async ([changed, message]) =>
      assert.deepEqual(
        await runProgram(SERVICE, { ...approved, ...changed }),
        { status: 1, output: '', errors: `${message}\n` },
        JSON.stringify(changed),
      ),
    ),
  );
  assert.deepEqual(await readdir(parent), []);
});

test('an approved service is a node behind a gateway, whatever its settings said', async () => {
  for (const HOST of ['', 'localhost']) {
    const service = fork(programFile(SERVICE), {
      // Tells which settings the node has when it is asked.
      execArgv: [
        '--import',
        'data:text/javascript,process.on("message", () => process.send(process.env))',
      ],
      env: {
        TELK_SERVICE_OWNER_APPROVED: '1',
        COLLAB_DATA_DIR: `${parent}/other/../new`,
        WOVENT_GATEWAY_MODE: '0',
        TELK_MODEL_ROUTE: 'local',
        HOST,
        PORT: '0',
      },
      stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    });
    const ended = once(service, 'exit');
    try {
      assert.ok(service.stdout);
      const [line] = (await once(service.stdout, 'data')) as [Buffer];
      const address = /http:\/\/127\.0\.0\.1:\d+/.exec(line.toString())?.[0];
      assert.equal((await fetch(`${address}/api/health`)).status, 200);
      service.send('settings');
      const [settings] = (await once(service, 'message')) as [Record<string, string>];
      assert.equal(settings.COLLAB_DATA_DIR, join(parent, 'new'));
      assert.equal(settings.HOST, '127.0.0.1');
      assert.equal(settings.TELK_SERVICE_MODE, '1');
      assert.equal(settings.WOVENT_GATEWAY_MODE, '1');
    } finally {
      service.kill();
    }
    assert.deepEqual(await ended, [null, 'SIGTERM']);
  }
});
