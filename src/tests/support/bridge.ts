// The AI bridge alone, in a made-up organization whose roles and grants a test sets.

import { randomBytes, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { createUniversalAIBridge } from '../../node-runtime/ai-bridge/universal-ai-bridge.js';
import { refusal } from '../../node-runtime/common/refusal.js';
import type { DamagedConnection } from '../../public/ai-bridge/bridge-answers.js';
import { fieldsOf, listOf } from '../../public/common/fields.js';
import type { Role } from '../../public/common/roles.js';
import { API_KEY, startProviders } from './providers.js';
import { BEN, CLEO, CLUB, type DataRoot, OWNER, openDataRoot } from './sealed-organization.js';

export const VIEWER = randomUUID();
export const CONNECTION = { provider: 'openai', model: 'model-1', apiKey: API_KEY, consent: true };
export const REQUEST = {
  provider: 'openai',
  prompt: 'Plan the regatta',
  consentToExternalTransfer: true,
};

/** Below the data root: a subject's connection to a provider, or with an ending its ledger. */
export const fileOf = (subject: string, name = 'openai'): string =>
  join(
    'wovent-universal-ai-bridge-v1',
    CLUB,
    subject === CLUB ? 'organization' : 'personal',
    subject,
    `${name}.json`,
  );

export function bridgeOn(data: DataRoot, currentKey: () => Uint8Array) {
  const roles = new Map<string, Role>([
    [OWNER, 'owner'],
    [CLEO, 'admin'],
    [BEN, 'editor'],
    [VIEWER, 'viewer'],
  ]);
  const employeeId = randomUUID();
  const granted = new Set([employeeId as string]);
  /** How often a role or a grant was looked up. */
  const asked = { roles: 0, grants: 0 };

  async function principal(organizationId: string, userId = '') {
    const organizationRole = roles.get(userId);
    asked.roles += 1;
    if (!organizationRole) throw refusal(403, 'Organization access denied');
    const names = { displayName: 'Robin', preferredName: 'Robin', positionTitle: '' };
    return { ...names, userId, organizationId, organizationName: 'Rowing club', organizationRole };
  }

  const bridge = createUniversalAIBridge({
    root: data.root,
    environment: {},
    clock: () => new Date('2030-01-02T03:04:05.000Z'),
    authorize: ({ headers }, organizationId) => principal(organizationId, headers.authorization),
    organizationSecret: async () => currentKey(),
    resolvePrincipal: principal,
    async authorizeWorker(order) {
      asked.grants += 1;
      if (!granted.has(order.employeeId)) throw refusal(403, 'Not enrolled');
    },
  });
  const by = (userId: string, input?: object) => ({
    req: { headers: { authorization: userId } },
    org: CLUB,
    input,
  });

  return {
    bridge,
    roles,
    granted,
    asked,
    connect: (userId: string, more = {}) => bridge.connect(by(userId, { ...CONNECTION, ...more })),
    disconnect: (userId: string, more = {}) =>
      bridge.disconnect(by(userId, { provider: 'openai', ...more })),
    async listed(userId: string) {
      const { connected, damaged } = await bridge.status(by(userId));
      const nameOf = ({ scope, provider }: DamagedConnection) => `${scope} ${provider}`;
      return [...connected.map(nameOf), ...damaged.map((each) => `damaged ${nameOf(each)}`)];
    },
    run: (userId: string, more = {}) => bridge.run(by(userId, { ...REQUEST, ...more })),
    /** The admin has the employee work. */
    infer: (more = {}, userId = CLEO) => {
      const ids = { organizationId: CLUB, employeeId };
      const reasoningRequest = { ...ids, question: 'How do we rig the boats?', ...more };
      return bridge.inferForEmployee({ ...ids, requester: { userId }, reasoningRequest });
    },
    ledger: (subject: string) => listOf(data.read(fileOf(subject, 'openai-audit'))).map(fieldsOf),
  };
}

export async function openBridge(t: TestContext) {
  const data = openDataRoot(t, 'wovent-bridge-');
  const key = randomBytes(32);
  let current: Uint8Array = key;
  return {
    ...data,
    key,
    removeKey: () => {
      current = new Uint8Array();
    },
    providers: await startProviders(t),
    ...bridgeOn(data, () => current),
  };
}
