import { type Call, guard, type Route, route } from '../../http/route.js';
import type { BridgeCall, UniversalAIBridge } from '../universal-ai-bridge.js';

const CONNECTIONS = '/api/ai-bridge/orgs/{organizationId}/connections';

/** The bridge authorizes each call itself, after its body has arrived. */
const guarded = {
  otherMethods: { refuse: 'AI Bridge operation unsupported' },
  guards: [guard.origin('Cross-origin AI Bridge access denied')],
} as const;

const bridgeCall = (call: Call<{ readonly organizationId: string }, unknown>): BridgeCall => ({
  req: call.request,
  org: call.ids.organizationId,
  input: call.body,
});

export const createBridgeRoutes = (bridge: UniversalAIBridge): readonly Route[] => [
  route({
    ...guarded,
    path: CONNECTIONS,
    methods: ['DELETE'],
    otherMethods: 'pass',
    body: { limit: 1000 },
    serve: (call) => bridge.disconnect(bridgeCall(call)),
  }),
  route({
    ...guarded,
    path: CONNECTIONS,
    methods: ['GET', 'POST'],
    body: { limit: 4500 },
    serve: (call) =>
      (call.request.method === 'GET' ? bridge.status : bridge.connect)(bridgeCall(call)),
  }),
  route({
    ...guarded,
    path: '/api/ai-bridge/orgs/{organizationId}/run',
    methods: ['POST'],
    body: { limit: 10_000 },
    serve: (call) => bridge.run(bridgeCall(call)),
  }),
];
