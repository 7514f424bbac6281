import type { IncomingMessage } from 'node:http';
import { DEVICE_BODY_BYTES, MESSAGE_BODY_BYTES } from '../../../public/messenger/message-format.js';
import type { VaultPrincipal } from '../../accounts/auth-service/principals.js';
import { parseBody, readBody } from '../../common/http.js';
import { refusal } from '../../common/refusal.js';
import { type Call, guard, type Method, type Route, route, withStatus } from '../../http/route.js';
import type { MessengerStore } from './store.js';

type MessengerCall = Call<Readonly<Record<string, string | undefined>>, VaultPrincipal>;

const DEVICES = ['', '/devices'];
const ONE_DEVICE = ['/{id}', '/devices/{id}'];
const INBOX = ['/inbox', '/inbox/{id}'];
const MESSAGES = ['/messages', '/messages/{id}'];

async function bodyOf(request: IncomingMessage, limit: number): Promise<unknown> {
  const bytes = await readBody(request, limit, 'Encrypted message exceeds request limit');
  const body = parseBody(bytes);
  if (body === undefined) throw refusal(400, 'Invalid encrypted messenger JSON');
  return body;
}

export function createMessengerRoutes(store: MessengerStore): readonly Route[] {
  const rows = (
    endings: readonly string[],
    methods: readonly Method[] | 'any',
    serve: (call: MessengerCall) => unknown,
  ): readonly Route[] =>
    endings.map((ending) =>
      route({
        path: `/api/orgs/{organizationId}/messenger${ending}`,
        methods,
        otherMethods: 'pass',
        guards: [
          guard.origin('Cross-origin encrypted messaging denied'),
          guard.principal(({ request, ids }) => store.admit(request, ids.organizationId ?? '')),
        ],
        private: true,
        serve,
      }),
    );

  /**
   * The sender's membership is checked again once the body has arrived, since it may have ended
   * during a slow upload.
   */
  async function posted({ request, principal }: MessengerCall, limit: number) {
    const body = await bodyOf(request, limit);
    return [await store.admit(request, principal.organizationId), body] as const;
  }

  return [
    ...rows(DEVICES, ['GET'], ({ principal }) => store.roster(principal)),
    ...rows(DEVICES, ['POST'], async (call) =>
      store.registerDevice(...(await posted(call, DEVICE_BODY_BYTES))),
    ),
    ...rows(ONE_DEVICE, ['DELETE'], ({ principal, ids }) =>
      store.revokeDevice(principal, ids.id ?? ''),
    ),
    ...rows(INBOX, ['GET'], ({ principal, url: { searchParams } }) =>
      store.inbox(principal, Number(searchParams.get('cursor')), searchParams.get('mark') ?? ''),
    ),
    ...rows(MESSAGES, ['POST'], async (call) =>
      withStatus(201, await store.accept(...(await posted(call, MESSAGE_BODY_BYTES)))),
    ),
    ...rows([...DEVICES, ...ONE_DEVICE, ...INBOX, ...MESSAGES], 'any', () =>
      withStatus(405, { error: 'Unsupported messenger method' }),
    ),
  ];
}
