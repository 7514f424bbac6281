// Wovent's own advisory worker: one goal on standard input, one receipt on standard output. It has no
// model and remembers nothing; its hypothesis is the goal's own clauses in order, and says so.

import { randomUUID } from 'node:crypto';
import { json } from 'node:stream/consumers';
import { is, read } from '../../../public/common/shapes.js';
import { sha256Hex } from '../../common/digests.js';
import {
  type PortableTask,
  portableSha256,
  validatePortableTask,
} from '../../workforce/telk-portable-contract.js';
import {
  TELK_COGNITION_BRIDGE_SCHEMA,
  TELK_COGNITION_GOAL_SCHEMA,
} from './original-cognition-bridge.js';

const isGoalRequest = is.object({
  schema: is.oneOf(TELK_COGNITION_GOAL_SCHEMA),
  task: is.anything,
  goal: is.text({ min: 1 }),
});

const request = read(isGoalRequest, await json(process.stdin), () => new Error('No goal request'));
const task = request.task as PortableTask;
validatePortableTask(task);
const { organizationId, employeeId, taskId } = task;

const hypothesis = {
  origin: 'An outline of the goal, made without a model',
  outline: request.goal
    .split(/[.;!?](?:\s+|$)|\n|,?\s+(?:and\s+)?then\s+/)
    .map((clause) => clause.trim())
    .filter(Boolean),
};
const memoryRecord = { id: randomUUID(), organizationId, employeeId, taskId, hypothesis };

process.stdout.write(
  JSON.stringify({
    schema: TELK_COGNITION_BRIDGE_SCHEMA,
    organizationId,
    employeeId,
    taskId,
    taskDigest: portableSha256(task),
    professionalModelQualified: false,
    productionReady: false,
    externalEffectsExecuted: false,
    memoryRecordId: memoryRecord.id,
    memoryPayloadSha256: sha256Hex(JSON.stringify(memoryRecord)),
    memoryRecord,
    hypothesis,
  }),
);
