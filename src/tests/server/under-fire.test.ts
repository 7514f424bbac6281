// Kills a whole node at random moments while everything that writes is at work. For a long run:
//
//   WOVENT_TEST_KILLS=100 node --test dist/tests/server/under-fire.test.js

import assert from 'node:assert/strict';
import { randomInt, randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { runOfflineTool } from '../../tools/wovent-offline-revoke-member.js';
import { answering, startModelService } from '../support/model-service.js';
import { forkNode, type NodeProcess, Refused } from '../support/node-process.js';
import { until } from '../support/until.js';
import { openWorkload } from './workload.js';

const KILLS = Number(process.env.WOVENT_TEST_KILLS || 4);

test(`a node that is killed ${KILLS} times loses nothing and repeats nothing`, async (t) => {
  t.mock.method(console, 'log', () => undefined);
  const model = await startModelService(t);
  model.behaviour = async (...call) => {
    await sleep(randomInt(60));
    answering('A draft.')(...call);
  };
  const apiKey = randomUUID();
  const settings = { ...model.environment, TELK_MODEL_API_KEY: apiKey };
  const workload = await openWorkload(t, settings);
  const { root, organizationId } = workload;
  const logs: string[] = [];
  let startMs = 0;

  /** A life ends in its start, among its first requests, or when all of it is at work. */
  async function live(node: NodeProcess, kill: number): Promise<void> {
    const moment = (['busy', 'busy', 'loading', 'starting'] as const)[kill % 4];
    if (moment === 'starting') {
      // Until about half of a start is over, the node has not touched its folder.
      await sleep(startMs * (0.5 + Math.random() / 2));
      return node.kill();
    }
    const began = performance.now();
    await node.address;
    startMs = performance.now() - began;
    const writers = await workload.writersFor(node, kill / KILLS);
    const waiting = new Set(writers);
    const calls = model.calls.length;
    const faults: unknown[] = [];
    let isKilled = false;
    const writing = writers.map(async (writer) => {
      try {
        for (let round = 0; round < writer.rounds; round += 1) {
          await writer.write();
          waiting.delete(writer);
        }
      } catch (error) {
        if (error instanceof Refused || !isKilled) faults.push(error);
      }
    });
    if (moment === 'busy') {
      const isBusy = () => waiting.size === 0 && model.calls.length > calls;
      await until(() => faults.length > 0 || isBusy());
    }
    await sleep(Math.random() * (moment === 'busy' ? 400 : 2 * startMs));
    isKilled = true;
    await node.kill();
    await Promise.all(writing);
    assert.deepEqual(faults, [], node.log());
  }

  async function removeMember(): Promise<void> {
    const member = workload.takeMember();
    const confirm = `REVOKE:${organizationId}:${member}`;
    const options = { root, org: organizationId, member, confirm, action: 'revoke' };
    const args = Object.entries(options).map(([name, value]) => `--${name}=${value}`);
    await runOfflineTool(args, async () => false);
  }

  await workload.node.restart(async () => {
    for (let kill = 1; kill <= KILLS; kill += 1) {
      const node = forkNode(t, root, settings);
      await live(node, kill);
      logs.push(node.log());
      // The removal must cope with the folder exactly as the kill has left it.
      if (kill % 9 === 0 || kill === KILLS) await removeMember();
    }
    const last = forkNode(t, root, settings);
    // A moment later, monitoring may have found new work.
    let unsettled: readonly unknown[] = [];
    const isSettled = async () => {
      unsettled = await workload.unsettled(last);
      return unsettled.length === 0;
    };
    await until(isSettled).catch(() => undefined);
    assert.deepEqual(unsettled, [], last.log());
    t.diagnostic(JSON.stringify(await workload.check(last)));
    await last.close();
    logs.push(last.log());
  });

  const tasks = model.calls.map(({ asked }) => asked.task);
  assert.equal(new Set(tasks).size, tasks.length, 'a step has asked the model twice');
  const lines = logs.join('').split('\n');
  // What monitoring has begun in the last moment ends with the node.
  const isUsual = /^$|^Wovent collaboration node: |\(Stopped\)$/;
  assert.deepEqual(
    lines.filter((line) => !isUsual.test(line)),
    [],
    'nothing but the kills went wrong',
  );
});
