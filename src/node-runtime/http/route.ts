// A route is one row of data: path, methods, guards in their order, body limit and the function that
// serves it. The router applies the guards, so a route's function never runs for a caller whom its
// row keeps out.
//
//   route({
//     path: '/api/ai/orgs/{organizationId}/jobs/{jobId}/cancel',
//     methods: ['POST'],
//     otherMethods: { refuse: 'Method not allowed' },
//     guards: [guard.ownerLocal('Owner-local only'), guard.aiUser, guard.origin('Foreign origin')],
//     body: { limit: 1024 },
//     serve: ({ ids, principal, body }) => queue.cancel(principal, ids.jobId, body),
//   })

import type { IncomingMessage, ServerResponse } from 'node:http';
import { OWNERS_AND_ADMINS } from '../../public/common/roles.js';
import type { ManagerPrincipal, VaultPrincipal } from '../accounts/auth-service/principals.js';

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** What a guard gets to see. */
export interface Asking<Ids = Readonly<Record<string, string>>> {
  readonly request: IncomingMessage;
  readonly url: URL;
  readonly ids: Ids;
}

export type Guard =
  | { readonly kind: 'method' }
  | { readonly kind: 'origin'; readonly text: string }
  | { readonly kind: 'owner-local'; readonly text: string }
  | { readonly kind: 'ai-user' }
  | { readonly kind: 'organization-member' }
  | { readonly kind: 'role'; readonly roles: readonly string[]; readonly text: string }
  | { readonly kind: 'check'; readonly check: (asking: Asking) => unknown }
  | { readonly kind: 'principal'; readonly find: (asking: Asking) => Promise<unknown> };

export const guard = {
  /**
   * Refuses other methods at this place in the list. Without it, they are refused after all guards.
   */
  method: { kind: 'method' },
  /** 403 for a page of another origin. */
  origin: (text: string) => ({ kind: 'origin', text }) as const,
  /** 403 unless the node serves only its own machine and the request was made there. */
  ownerLocal: (text: string) => ({ kind: 'owner-local', text }) as const,
  /**
   * A member of the path's `organizationId` who may use its AI employees, according to
   * `authorizeAIManager`. Gives the principal.
   */
  aiUser: { kind: 'ai-user' },
  /** A member of the path's `organizationId`, by `authorizePrivateVault`; gives the principal. */
  organizationMember: { kind: 'organization-member' },
  /** 403 unless the principal of an earlier guard is an owner or admin. */
  administrator: (text: string) => ({ kind: 'role', roles: OWNERS_AND_ADMINS, text }) as const,
  /** 403 unless the principal of an earlier guard is the owner. */
  owner: (text: string) => ({ kind: 'role', roles: ['owner'], text }) as const,
  /** A rule that only this route has. It throws to refuse a request. */
  check: (check: (asking: Asking) => unknown) => ({ kind: 'check', check }) as const,
  /** Another way to find out who calls; gives the principal. */
  principal: <Principal>(find: (asking: Asking) => Promise<Principal>) =>
    ({ kind: 'principal', find }) as const,
} as const;

type PrincipalFrom<Of> = Of extends { readonly kind: 'ai-user' }
  ? ManagerPrincipal
  : Of extends { readonly kind: 'organization-member' }
    ? VaultPrincipal
    : Of extends { readonly find: (asking: Asking) => Promise<infer Principal> }
      ? Principal
      : never;

type IdNames<Path> = Path extends `${string}{${infer Name}}${infer Rest}`
  ? (Name extends `${infer Bare}:${string}` ? Bare : Name) | IdNames<Rest>
  : never;

/** What a route's function gets, all of it after the guards. */
export interface Call<Ids, Principal> extends Asking<Ids> {
  readonly response: ServerResponse;
  readonly principal: Principal;
  /** The parsed JSON; undefined for a GET and for a row without `body`. */
  readonly body: unknown;
}

interface Row<Path extends string, Guards extends readonly Guard[], Served> {
  /**
   * `{name}` is 36 characters of lower-case hex digits and hyphens, `{name:uuid}` a canonical UUID,
   * `{name:digest}` a SHA-256 digest, `{name:text}` any one segment and `{name:rest}` all that
   * follows, also nothing.
   */
  readonly path: Path;
  readonly methods: readonly Method[] | 'any';
  /** Another method goes on to the next row, or gets 405 with this text. */
  readonly otherMethods: 'pass' | { readonly refuse: string };
  readonly guards: Guards;
  /** A JSON body, which is read after the guards. */
  readonly body?: {
    /** In characters, however they are written; a limit of 256 KB or more is in bytes. */
    readonly limit: number;
    /** The text of the 413 where it is not the usual one. */
    readonly tooLong?: string;
    /** The methods that have a body; by default all but GET. */
    readonly methods?: readonly Method[];
  };
  /** Marks JSON answers as private and not to be sniffed. */
  readonly private?: boolean;
  /** Its answer to a GET is a file that is sent as it is read, and needs no memory. */
  readonly streams?: boolean;
  /**
   * Its result is answered as JSON, with 200 unless it is `withStatus`. A function that streams or
   * needs other headers writes the response itself.
   */
  serve(call: Served): unknown;
}

export type Route = Row<string, readonly Guard[], Call<Readonly<Record<string, string>>, unknown>>;

/** Types a row's ids by its path and its principal by its guards. */
export const route = <const Path extends string, const Guards extends readonly Guard[]>(
  row: Row<
    Path,
    Guards,
    Call<Readonly<Record<IdNames<Path>, string>>, PrincipalFrom<Guards[number]>>
  >,
): Route => row;

/** Rows of a service that is loaded only when a request's path begins with `prefix`. */
interface LazyRows {
  /** Written like a row's path. A row that lies elsewhere is never reached. */
  readonly prefix: string;
  readonly load: () => Promise<readonly Route[]>;
}

export type RouteList = readonly (Route | LazyRows)[];

export const below = (prefix: string, load: LazyRows['load']): LazyRows => ({ prefix, load });

export const STATUS = Symbol('status');

export interface StatusAnswer {
  readonly [STATUS]: number;
  readonly value: unknown;
}

/** A JSON answer with another status than 200. */
export const withStatus = (status: number, value: unknown): StatusAnswer => ({
  [STATUS]: status,
  value,
});
