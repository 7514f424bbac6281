import { is } from '../../../public/common/shapes.js';
import { demand, refusal } from '../../common/refusal.js';
import { guard, type Route, route, withStatus } from '../../http/route.js';
import { ownerNodeGuards } from '../../workforce/route-guards.js';
import type { GoalAdmission } from './goal-admission.js';
import type { GraphRunner } from './graph-runner.js';

// The services check the values, after they have checked who asks.
const PlanBody = is.exact({
  objective: is.anything,
  mode: is.anything,
  expectedPlanSha256: is.anything,
});
const MissionBody = is.exact({ steps: is.anything });

export const createMissionRoutes = (
  runner: GraphRunner,
  admission: GoalAdmission,
): readonly Route[] => [
  route({
    path: '/api/ai/orgs/{organizationId}/telk/plan',
    methods: ['POST'],
    otherMethods: { refuse: 'Unsupported VESK planning method' },
    guards: ownerNodeGuards({
      notLocal: 'TELK planning requires an authenticated owner-local node',
      foreign: 'Cross-origin VESK planning denied',
    }),
    body: { limit: 1800 },
    async serve({ ids, principal, body }) {
      const input = demand(PlanBody, body, 400, 'Unrecognized TELK goal planning input');
      const { objective, mode = 'preview', expectedPlanSha256 } = input;
      const goal = { ...ids, requester: principal, objective };
      if (mode === 'preview') return { plan: await admission.preview(goal) };
      if (mode !== 'submit') throw refusal(400, 'TELK planning mode must be preview or submit');
      return withStatus(202, { plan: await admission.submit({ ...goal, expectedPlanSha256 }) });
    },
  }),
  route({
    path: '/api/ai/orgs/{organizationId}/telk/missions',
    methods: ['GET', 'POST'],
    otherMethods: { refuse: 'Unsupported TELK mission operation' },
    guards: [guard.aiUser, guard.origin('Cross-origin TELK request denied')],
    body: { limit: 90_000 },
    async serve({ request, ids, principal, body }) {
      const asker = { ...ids, requester: principal };
      if (request.method === 'GET') return runner.list(asker);
      const { steps } = demand(MissionBody, body, 400, 'Only assigned TELK steps are accepted');
      return withStatus(202, { mission: await runner.submit({ ...asker, steps }) });
    },
  }),
];
