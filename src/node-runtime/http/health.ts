import { json, type RouteFamily } from '../common/http.js';

/** What the desktop shell looks for before it uses a node that is already running. */
const HEALTH = {
  ok: true,
  protocol: 'workspace-encrypted-relay-v1',
  features: {
    veskHudStandalone: true,
    signedVESKVoice: true,
    organizationReporting: true,
    mesh: true,
    universalAIBridge: true,
    veskUnifiedProviderVoice: true,
  },
};

export const healthRoute: RouteFamily = async (_request, response, url) => {
  if (url.pathname !== '/api/health') return false;
  json(response, 200, HEALTH);
  return true;
};
