import { is } from '../../../public/common/shapes.js';
import { demand } from '../../common/refusal.js';
import { type Route, route } from '../../http/route.js';
import { ownerNodeGuards } from '../route-guards.js';
import type { SupervisedQueue } from '../supervised-queue.js';

const shared = {
  otherMethods: { refuse: 'Unsupported supervised work method' },
  guards: ownerNodeGuards({
    notLocal: 'Supervised VESK tasks require an owner-local node',
    foreign: 'Cross-origin supervised work denied',
  }),
} as const;

/** The queue checks the values, after it has checked who asks. */
const WorkOrder = is.exact({
  employeeId: is.anything,
  assignmentId: is.anything,
  dueAt: is.anything,
  runTests: is.anything,
  wordsSha256: is.anything,
});

export const createSupervisedQueueRoutes = (queue: SupervisedQueue): readonly Route[] => [
  route({
    ...shared,
    path: '/api/ai/orgs/{organizationId}/jobs',
    methods: ['GET'],
    serve: ({ ids, principal }) => queue.list({ ...ids, requester: principal }),
  }),
  route({
    ...shared,
    path: '/api/ai/orgs/{organizationId}/jobs/queue',
    methods: ['POST'],
    body: { limit: 2048 },
    async serve({ ids, principal, body }) {
      const order = demand(WorkOrder, body, 400, 'Invalid supervised work schema');
      return { job: await queue.enqueue({ ...order, ...ids, requester: principal }) };
    },
  }),
  route({
    ...shared,
    path: '/api/ai/orgs/{organizationId}/jobs/{queueId}/cancel',
    methods: ['POST'],
    body: { limit: 512 },
    async serve({ ids, principal, body }) {
      demand(is.exact({}), body, 400, 'Cancel request must be empty');
      return { job: await queue.cancel({ ...ids, requester: principal }) };
    },
  }),
];
