// Finds the row that owns a request, applies its guards and lets it answer.

import type { IncomingMessage, ServerResponse } from 'node:http';
import { fieldsOf } from '../../public/common/fields.js';
import { textOf } from '../../public/common/text.js';
import type { AuthService } from '../accounts/auth-service.js';
import {
  isFromOtherSite,
  isOwnOrigin,
  json,
  PRIVATE_HEADERS,
  parseBody,
  readJsonBody,
} from '../common/http.js';
import { refusal } from '../common/refusal.js';
import { serveInTurn } from '../common/turns.js';
import { keepPlace } from './places.js';
import {
  type Asking,
  type Method,
  type Route,
  type RouteList,
  STATUS,
  type StatusAnswer,
} from './route.js';

/** The services that the guards ask about a caller. */
export interface Gatekeepers
  extends Pick<AuthService, 'authorizeAIManager' | 'authorizePrivateVault' | 'signedInUserId'> {
  readonly localOwnerRequest: (request: IncomingMessage) => boolean;
}

export interface FoundRoute {
  readonly route: Route;
  readonly ids: Readonly<Record<string, string>>;
}

const ID_FORMS: Readonly<Record<string, string>> = {
  id: '[0-9a-f-]{36}',
  uuid: '[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}',
  digest: '[0-9a-f]{64}',
  text: '[^/]+',
  rest: '.*',
};

function patternOf(path: string): RegExp {
  const source = path
    .replaceAll('.', '\\.')
    .replace(/\{(\w+)(?::(\w+))?\}/g, (_, name: string, form: string = 'id') => {
      if (!ID_FORMS[form]) throw new Error(`Unknown kind of id in ${path}`);
      return `(?<${name}>${ID_FORMS[form]})`;
    });
  return new RegExp(`^${source}$`);
}

const takesMethod = ({ methods }: Route, { method }: Pick<IncomingMessage, 'method'>): boolean =>
  methods === 'any' || methods.some((allowed) => allowed === method);

function requireMethod(route: Route, request: IncomingMessage): void {
  if (route.otherMethods !== 'pass' && !takesMethod(route, request)) {
    throw refusal(405, route.otherMethods.refuse);
  }
}

const carriesBody = (methods: readonly Method[] | undefined, { method }: IncomingMessage) =>
  methods ? methods.some((one) => one === method) : method !== 'GET';

const READING: ReadonlySet<string | undefined> = new Set(['GET', 'HEAD', 'OPTIONS']);

/** Every route to the AI work refuses a foreign origin itself, in its own words. */
const refusesOrigins = ({ path }: Route): boolean => path.startsWith('/api/ai');

function requireOwnPage(route: Route, request: IncomingMessage): void {
  if (READING.has(request.method) || !isFromOtherSite(request)) return;
  if (refusesOrigins(route) && !isOwnOrigin(request)) return;
  throw refusal(403, 'Another web site may not change anything here');
}

const hasStatus = (result: unknown): result is StatusAnswer =>
  typeof result === 'object' && result !== null && STATUS in result;

export function createRouteTable(routes: RouteList, gatekeepers: Gatekeepers) {
  const patterns = new Map<string, RegExp>();

  function match(path: string, url: URL): RegExpExecArray | null {
    const pattern = patterns.get(path) ?? patternOf(path);
    patterns.set(path, pattern);
    return pattern.exec(url.pathname);
  }

  /** The first row that matches owns the request. */
  async function find(
    request: Pick<IncomingMessage, 'method'>,
    url: URL,
  ): Promise<FoundRoute | null> {
    for (const entry of routes) {
      if ('load' in entry && !match(`${entry.prefix}{rest:rest}`, url)) continue;
      for (const route of 'load' in entry ? await entry.load() : [entry]) {
        const found = match(route.path, url);
        if (found && (route.otherMethods !== 'pass' || takesMethod(route, request))) {
          return { route, ids: { ...found.groups } };
        }
      }
    }
    return null;
  }

  /** Every row in its order, for which every service is loaded. */
  async function rows(): Promise<readonly Route[]> {
    const lists = routes.map(async (entry) => ('load' in entry ? entry.load() : [entry]));
    return (await Promise.all(lists)).flat();
  }

  /** Applies the guards in their order; completes with the principal that one of them found. */
  async function admit(route: Route, asking: Asking): Promise<unknown> {
    const { request } = asking;
    const { organizationId = '' } = asking.ids;
    let principal: unknown;
    for (const guard of route.guards) {
      switch (guard.kind) {
        case 'method':
          requireMethod(route, request);
          break;
        case 'origin':
          if (!isOwnOrigin(request)) throw refusal(403, guard.text);
          break;
        case 'owner-local':
          if (!gatekeepers.localOwnerRequest(request))
            throw refusal(403, guard.text, 'OWNER_LOCAL_ONLY');
          break;
        case 'ai-user':
          principal = await gatekeepers.authorizeAIManager(request, organizationId);
          break;
        case 'organization-member':
          principal = await gatekeepers.authorizePrivateVault(request, organizationId);
          break;
        case 'role': {
          const { organizationRole } = fieldsOf(principal);
          if (!guard.roles.some((role) => role === organizationRole))
            throw refusal(403, guard.text);
          break;
        }
        case 'check':
          await guard.check(asking);
          break;
        case 'principal':
          principal = await guard.find(asking);
          break;
      }
    }
    requireMethod(route, request);
    return principal;
  }

  async function answer(
    { route, ids }: FoundRoute,
    request: IncomingMessage,
    response: ServerResponse,
    url: URL,
  ): Promise<void> {
    const asking = { request, url, ids };
    const member = textOf(fieldsOf(await admit(route, asking)).userId);
    const person = member || (await gatekeepers.signedInUserId(request));
    requireOwnPage(route, request);
    const expected = route.body && carriesBody(route.body.methods, request) ? route.body : null;
    const respond = async (bytes?: Buffer): Promise<void> => {
      const body = bytes && parseBody(bytes);
      if (bytes && body === undefined) throw refusal(400, 'Invalid JSON');
      // The caller decides how long its turn and its body take, and may have lost the right meanwhile.
      const principal = await admit(route, asking);
      const result = await route.serve({ request, response, url, ids, principal, body });
      // A route that finds its caller gone answers nothing.
      if (response.headersSent || (result === undefined && request.destroyed)) return;
      const headers = route.private ? PRIVATE_HEADERS : {};
      if (hasStatus(result)) json(response, result[STATUS], result.value, headers);
      else json(response, 200, result, headers);
    };
    // A function that has waited for long is cleared away late, with all that it holds. So it holds no parsed body,
    // which takes far more memory than its bytes.
    const receive = async (): Promise<void> =>
      respond(expected ? await readJsonBody(request, expected.limit, expected.tooLong) : undefined);
    const serve = () => serveInTurn({ person, response }, receive);
    if (!person || (request.method === 'GET' && route.streams)) return serve();
    // Edits don't wait behind the same person's files, nor a new password behind whoever has stolen their phone.
    const place = `${member || request.headers.authorization} ${route.path}`;
    return keepPlace(place, response, serve);
  }

  return { find, rows, answer };
}

export type RouteTable = ReturnType<typeof createRouteTable>;
