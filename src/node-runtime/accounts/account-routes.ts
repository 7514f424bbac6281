import { bodyJson, json, type RouteFamily } from '../common/http.js';
import type { AuthService } from './auth-service.js';

const PATH = /^\/api\/(?:auth\/|orgs|invitations\/)/;
const MOST_BODY_BYTES = 65_536;

/** Hands the account paths that no other service took to the account service. */
export function createAccountRoutes(handle: AuthService['handle']): RouteFamily {
  return async (request, response, url) => {
    if (!PATH.test(url.pathname)) return false;
    const hasBody = request.method === 'POST' || request.method === 'PATCH';
    const body = hasBody ? await bodyJson(request, MOST_BODY_BYTES) : undefined;
    json(response, 200, await handle(request, url, body));
    return true;
  };
}
