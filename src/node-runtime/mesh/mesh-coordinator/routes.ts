// No guard of the router's refuses anybody here: the coordinator checks roles and origin, and a
// worker's signature, itself, and only after the body was read.

import type { IncomingMessage } from 'node:http';
import { is } from '../../../public/common/shapes.js';
import { parseBody, readBody } from '../../common/http.js';
import { demand } from '../../common/refusal.js';
import { guard, type Route, route, withStatus } from '../../http/route.js';
import type { WoventMesh } from '../mesh-coordinator.js';

const ORGANIZATION = '/api/ai/mesh/orgs/{organizationId}';
const WORKER_ACTIONS = ['activate', 'heartbeat', 'claim', 'complete'] as const;
const ID = '[0-9a-f-]{36}';
const WORKER_PATH = new RegExp(`^workers/${ID}/(?:${WORKER_ACTIONS.join('|')})$`);
const OWNER_PATH = new RegExp(`^orgs/${ID}/(?:jobs|nodes(?:/${ID}/revoke)?)$`);

const row = { otherMethods: 'pass', guards: [], private: true } as const;
const failure = (status: number, error: string) => withStatus(status, { error });

async function objectBody(request: IncomingMessage, limit: number) {
  const body = parseBody(await readBody(request, limit, 'Worker message too large'));
  return demand(is.fields, body, 400, 'Valid JSON object required');
}

export function createMeshRoutes(mesh: WoventMesh): readonly Route[] {
  const collection = (name: 'nodes' | 'jobs', add: WoventMesh['enroll' | 'submit']): Route =>
    route({
      ...row,
      path: `${ORGANIZATION}/${name}`,
      methods: ['GET', 'POST'],
      async serve({ request: req, ids }) {
        if (req.method === 'GET') return mesh.list({ req, ...ids });
        return withStatus(201, await add({ req, ...ids, input: await objectBody(req, 4096) }));
      },
    });

  return [
    collection('nodes', mesh.enroll),
    collection('jobs', mesh.submit),
    route({
      ...row,
      path: `${ORGANIZATION}/nodes/{nodeId}/revoke`,
      methods: ['POST'],
      async serve({ request: req, ids }) {
        const isEmpty = Object.keys(await objectBody(req, 512)).length === 0;
        return isEmpty
          ? mesh.revoke({ req, ...ids })
          : failure(400, 'Revocation body must be empty');
      },
    }),
    ...WORKER_ACTIONS.map((action) =>
      route({
        ...row,
        path: `/api/ai/mesh/workers/{nodeId}/${action}`,
        methods: ['POST'],
        guards: [
          guard.principal(({ request: req, ids: { nodeId = '' } }) =>
            mesh.ownerOfWorker({ req, nodeId }),
          ),
        ],
        async serve({ request: req, ids }) {
          const answer = await mesh[action]({ req, ...ids, input: await objectBody(req, 26_000) });
          return withStatus(action === 'activate' ? 201 : 200, answer);
        },
      }),
    ),
    route({
      ...row,
      path: '/api/ai/mesh/{rest:rest}',
      methods: 'any',
      serve({ ids: { rest } }) {
        if (WORKER_PATH.test(rest)) return failure(405, 'Worker POST required');
        if (OWNER_PATH.test(rest)) return failure(405, 'Unsupported mesh HTTP method');
        return failure(404, 'Unknown mesh route');
      },
    }),
  ];
}
