import type { IncomingMessage } from 'node:http';
import { fieldsOf } from '../../public/common/fields.js';
import { json, type RouteFamily } from '../common/http.js';
import { type Environment, readSetting } from '../common/settings.js';

const PATH = /^\/api\/orgs\/([0-9a-f-]{36})\/meetings\/ice$/;
const SERVER_URL = /^(?:stuns?|turns?):/;
const MOST_SERVERS = 6;
const MOST_URLS = 5;
const LONGEST_URL = 239;

/** The addresses of one configured server, or null when they are not such as a browser takes. */
function serverUrls(entry: unknown): readonly string[] | null {
  const { urls } = fieldsOf(entry);
  const list: readonly unknown[] = Array.isArray(urls) ? urls : [urls];
  const usable = list.filter(
    (url): url is string =>
      typeof url === 'string' && url.length <= LONGEST_URL && SERVER_URL.test(url),
  );
  return usable.length === list.length && list.length >= 1 && list.length <= MOST_URLS
    ? usable
    : null;
}

function configuredServers(text: string): readonly unknown[] {
  let servers: unknown;
  try {
    servers = JSON.parse(text);
  } catch {
    return [];
  }
  if (!Array.isArray(servers) || servers.length > MOST_SERVERS) return [];
  const wellFormed = servers.every((server) => {
    const { urls } = fieldsOf(server);
    return Array.isArray(urls) || typeof urls === 'string';
  });
  return wellFormed ? servers : [];
}

/** Tells an organization's members through which servers their meetings can connect. */
export function createMeetingIceRoute(options: {
  readonly authorize: (request: IncomingMessage, organizationId: string) => Promise<unknown>;
  readonly environment?: Environment;
}): RouteFamily {
  return async (request, response, url) => {
    const organizationId = PATH.exec(url.pathname)?.[1];
    if (organizationId === undefined || request.method !== 'GET') return false;
    await options.authorize(request, organizationId);
    const servers = configuredServers(
      readSetting('WOVENT_RTC_ICE_SERVERS_JSON', options.environment),
    ).filter((server) => serverUrls(server) !== null);
    json(response, 200, {
      organizationId,
      iceServers: servers,
      remoteConnectivityConfigured: servers.some((server) =>
        serverUrls(server)?.some((address) => /^turns?:/.test(address)),
      ),
      note: 'Without a configured TURN service, Internet/NAT traversal is not assured.',
    });
    return true;
  };
}
