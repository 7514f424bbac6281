import { type Call, guard, type Route, route } from '../../http/route.js';
import type { PrivateVault, VaultCall } from './service.js';

const CREATE_BYTES = 2_900_000;
/** Title and content at their longest, in the longest way that JSON can write them. */
const UPDATE_BYTES = 80_000;
const SHARE_BYTES = 15_500;

/** The vault authorizes each call itself, after its body has arrived. */
const guarded = {
  otherMethods: { refuse: 'Invalid protected record operation' },
  guards: [guard.method, guard.origin('Cross-origin protected record operation denied')],
} as const;

const vaultCall = (
  { request, ids, body }: Call<{ readonly organizationId: string; readonly id?: string }, unknown>,
  action: string,
): VaultCall => ({ req: request, orgId: ids.organizationId, id: ids.id ?? '', action, body });

export const createPrivateVaultRoutes = ({ handle }: PrivateVault): readonly Route[] => [
  route({
    ...guarded,
    // A new record can bring a file, which no stranger may send.
    guards: [...guarded.guards, guard.organizationMember],
    path: '/api/private/orgs/{organizationId}/records',
    methods: ['GET', 'POST'],
    body: { limit: CREATE_BYTES },
    serve: (call) =>
      handle({
        ...vaultCall(call, call.request.method === 'GET' ? 'list' : 'create'),
        onlyReadable: call.url.searchParams.has('readable'),
      }),
  }),
  route({
    ...guarded,
    path: '/api/private/orgs/{organizationId}/records/{id}',
    methods: ['GET', 'PUT'],
    body: { limit: UPDATE_BYTES },
    serve: (call) => handle(vaultCall(call, call.request.method === 'GET' ? 'read' : 'update')),
  }),
  ...(['grant', 'revoke'] as const).map((action) =>
    route({
      ...guarded,
      path: `/api/private/orgs/{organizationId}/records/{id}/${action}`,
      methods: ['POST'],
      body: { limit: SHARE_BYTES },
      serve: (call) => handle(vaultCall(call, action)),
    }),
  ),
];
