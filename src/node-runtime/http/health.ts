import { NODE_PROTOCOL } from '../common/listeners.js';
import { route } from './route.js';

/** The desktop programs check this reply before they use a node that is already running. */
const HEALTH = {
  ok: true,
  protocol: NODE_PROTOCOL,
  features: {
    veskHudStandalone: true,
    signedVESKVoice: true,
    organizationReporting: true,
    mesh: true,
    universalAIBridge: true,
    veskUnifiedProviderVoice: true,
  },
};

export const healthRoute = route({
  path: '/api/health',
  methods: 'any',
  otherMethods: 'pass',
  guards: [],
  serve: () => HEALTH,
});
