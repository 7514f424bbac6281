import { is } from '../../../public/common/shapes.js';
import { demand } from '../../common/refusal.js';
import { type Route, route, withStatus } from '../../http/route.js';
import type { AutonomousWorkforce } from '../autonomous-workforce.js';
import { ownerNodeGuards } from '../route-guards.js';

const shared = {
  otherMethods: { refuse: 'Unsupported autonomous workforce operation' },
  guards: ownerNodeGuards({
    notLocal: 'Autonomous execution requires the trusted owner-local node',
    foreign: 'Cross-origin autonomous action rejected',
  }),
} as const;

/** The service checks the values, after it has checked who asks. */
const MissionBody = is.exact({
  assignmentId: is.anything,
  reviewerAssignmentId: is.anything,
  steps: is.anything,
  wordsSha256: is.anything,
  reviewerWordsSha256: is.anything,
});

export const createAutonomyRoutes = (workforce: AutonomousWorkforce): readonly Route[] => [
  route({
    ...shared,
    path: '/api/ai/orgs/{organizationId}/autonomy',
    methods: ['GET'],
    serve: ({ ids, principal }) => workforce.list({ ...ids, requester: principal }),
  }),
  route({
    ...shared,
    path: '/api/ai/orgs/{organizationId}/autonomy/missions',
    methods: ['POST'],
    body: { limit: 1024 },
    async serve({ ids, principal, body }) {
      const order = demand(MissionBody, body, 400, 'Invalid autonomous mission schema');
      const mission = await workforce.submit({ ...order, ...ids, requester: principal });
      return withStatus(202, { mission });
    },
  }),
  route({
    ...shared,
    path: '/api/ai/orgs/{organizationId}/autonomy/missions/{missionId}/cancel',
    methods: ['POST'],
    body: { limit: 256 },
    async serve({ ids, principal, body }) {
      demand(is.exact({}), body, 400, 'Cancel request must be empty');
      return { mission: await workforce.cancel({ ...ids, requester: principal }) };
    },
  }),
];
