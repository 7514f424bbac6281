// Submits, claims and completes missions until it is killed, and prints what the graph acknowledged:
//
//   node graph-writer.js <database file> <organization>

import { randomUUID } from 'node:crypto';
import { writeSync } from 'node:fs';
import { createTELKDurableGraph } from '../../node-runtime/telk-runtime/missions/durable-graph.js';

const [, , path = '', organizationId = ''] = process.argv;
const graph = createTELKDurableGraph({ path });
const requester = { organizationId, userId: randomUUID(), organizationRole: 'owner' } as const;
const work = { employeeId: randomUUID(), assignmentId: randomUUID() };

for (;;) {
  const first = { id: randomUUID(), ...work, dependsOn: [] };
  const steps = [first, { id: randomUUID(), ...work, dependsOn: [first.id] }];
  const { missionId } = graph.submit({ organizationId, requester, managerId: randomUUID(), steps });
  writeSync(1, `accepted ${missionId}\n`);
  for (let claim = graph.claim(); claim; claim = graph.claim()) {
    writeSync(1, `claimed ${claim.taskId}\n`);
    graph.complete({ ...claim, evidenceSha256: '0'.repeat(64) });
  }
}
