import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Hex } from '../../../node-runtime/common/digests.js';
import { createConfiguredTELKReasoning } from '../../../node-runtime/telk-runtime/reasoning/model-route-config.js';
import {
  createOpenAICompatibleTELKProvider,
  createTELKReasoningRouter,
  type ReasoningProvider,
} from '../../../node-runtime/telk-runtime/reasoning/reasoning-router.js';
import {
  REASONING_SCHEMA,
  type ReasoningReceipt,
  type ReasoningRequest,
} from '../../../node-runtime/workforce/reasoning.js';
import { refuses } from '../../support/accounts.js';
import {
  answering,
  flooding,
  type ModelBehaviour,
  saying,
  startModelService,
} from '../../support/model-service.js';

const source = (id: string, content: string) =>
  ({ organizationId: 'club', id, title: id, content, approved: true }) as const;

const publicDuty = { publicReferenceOnly: true, expertQualified: false, approved: false };

const REQUEST: ReasoningRequest = {
  organizationId: 'club',
  organizationName: 'Rowing club',
  employeeId: 'clerk',
  kind: 'profession_specialist',
  question: 'When do we row?',
  roleInstructions: 'Be brief.',
  evidence: [source('times', 'We row on Sundays.'), source('long', 'x'.repeat(1401))],
  roleStandards: [],
  legalStandards: [],
  publicOccupationalReferences: [
    { ...publicDuty, title: 'duty', content: 'Row.', sourceSha256: 'a' },
    { ...publicDuty, approved: true, content: 'Not public.' },
  ],
  requester: {
    userId: 'u',
    organizationId: 'club',
    organizationName: 'Rowing club',
    displayName: 'Private Person',
    preferredName: 'Private',
    organizationRole: 'owner',
    positionTitle: '',
  },
};

const RECEIPT: ReasoningReceipt = {
  schema: REASONING_SCHEMA,
  organizationId: 'club',
  employeeId: 'clerk',
  answer: 'Sundays.',
  model: 'small',
  sourceHashes: [],
  citationStatus: 'professional_unverified',
  cpuOnly: true,
  externalActionExecuted: false,
};

const fails = (outcome: Promise<unknown>, status: number, message: string) =>
  refuses(outcome, status, `TELK_MODEL_ROUTER: ${message}`);

const provider = (id: string, more: Partial<ReasoningProvider> = {}): ReasoningProvider => ({
  id,
  capabilities: ['professional'],
  infer: async () => RECEIPT,
  ...more,
});

test('only the exact word selects the service, and a wrong setup never falls back', () => {
  const localModel = async () => RECEIPT;
  const good = {
    TELK_MODEL_ROUTE: 'professional-service',
    TELK_MODEL_ENDPOINT: 'https://models.example/v1/chat/completions',
    TELK_MODEL_NAME: 'large',
    TELK_MODEL_OWNER_APPROVED: '1',
    TELK_MODEL_API_KEY: 'hidden-key',
  };
  const route = (changes: object) =>
    createConfiguredTELKReasoning({ env: { ...good, ...changes }, localModel });
  assert.equal(route({ TELK_MODEL_ROUTE: 'PROFESSIONAL-SERVICE' }).infer, localModel);
  assert.equal(route({}).status().maxConcurrent, 4);
  assert.doesNotMatch(JSON.stringify(route({}).status()), /hidden-key/);
  route({ TELK_MODEL_ENDPOINT: 'http://[::1]:11434/v1/chat/completions', TELK_MODEL_API_KEY: '' });

  assert.throws(() => route({ TELK_MODEL_OWNER_APPROVED: 'true' }), /explicit owner-approved/);
  assert.throws(() => route({ TELK_MODEL_API_KEY: '' }), /deployed service secret/);
  assert.throws(() => route({ TELK_MODEL_NAME: 'x' }), /invalid model service configuration/);
  assert.throws(() => route({ TELK_MODEL_ENDPOINT: 'models' }), /invalid model endpoint/);
  for (const endpoint of [
    'http://models.example/v1/chat/completions',
    'http://localhost.example/chat/completions',
    'https://models.example/v1/chat/completions/',
    'https://models.example/v1/chat/completions?key=1',
    'https://user@models.example/v1/chat/completions',
  ]) {
    assert.throws(() => route({ TELK_MODEL_ENDPOINT: endpoint }), /must be trusted HTTPS/);
  }
});

test('a model may wrap its answer in a code block, as many do that are asked for JSON', async (t) => {
  const service = await startModelService(t);
  const { infer } = createConfiguredTELKReasoning({ env: service.environment });
  const said = JSON.stringify({ answer: 'Tie the boat:\n```\nbowline\n```', citedEvidenceIds: [] });
  for (const content of [said, `\`\`\`json\n${said}\n\`\`\`\n`, `\n\`\`\`\r\n${said}\r\n\`\`\``]) {
    service.behaviour = saying(content);
    assert.match((await infer(REQUEST)).answer, /bowline/);
  }
});

test("a citation's digest is the approved source's, also where only a part of it is taught", async (t) => {
  const service = await startModelService(t);
  service.behaviour = answering('Name an owner.', ['review']);
  const review = [
    'VESK COORDINATED WORK REVIEW — INTERNAL, SOURCE-VERIFIED',
    `Source SHA-256: ${sha256Hex('regatta')}`,
    '',
    'Checklist:',
    '[needs review] Accountable owner',
    '',
    'Human review remains required.',
  ].join('\n');
  const request = { ...REQUEST, evidence: [source('review', review)] };
  const receipt = await createConfiguredTELKReasoning({ env: service.environment }).infer(request);
  assert.doesNotMatch(JSON.stringify(service.calls[0]?.asked), /SHA-256/);
  assert.deepEqual(receipt.sourceHashes, [{ id: 'review', sha256: sha256Hex(review) }]);
});

test('the service sees only the bounded request, and citations become digests', async (t) => {
  const service = await startModelService(t);
  service.behaviour = answering('Sundays.', ['times']);
  const env = service.environment;
  assert.deepEqual(await createConfiguredTELKReasoning({ env }).infer(REQUEST), {
    ...RECEIPT,
    model: 'test-model',
    sourceHashes: [{ id: 'times', sha256: sha256Hex('We row on Sundays.') }],
    citationStatus: 'verified_indices',
    cpuOnly: false,
    remoteManaged: true,
    toolEffectsExecuted: false,
    router: 'krt.telk.reasoning-router.v1',
    routerProvider: 'owner-approved-professional',
    professionalCompetenceCertified: false,
  });
  assert.deepEqual(service.calls[0]?.asked, {
    organizationName: 'Rowing club',
    task: 'When do we row?',
    roleInstructions: 'Be brief.',
    standards: [],
    legal: [],
    approvedEvidence: [{ id: 'times', title: 'times', content: 'We row on Sundays.' }],
    publicOccupationalReferences: [
      {
        title: 'duty',
        content: 'Row.',
        sourceSha256: 'a',
        sourceType: 'unverified-public-occupation-context',
      },
    ],
  });

  service.behaviour = answering('Nobody says.');
  const withKey = createConfiguredTELKReasoning({ env: { ...env, TELK_MODEL_API_KEY: 'k' } });
  assert.equal((await withKey.infer(REQUEST)).citationStatus, 'professional_unverified');
  assert.deepEqual(
    service.calls.map(({ headers }) => headers.authorization),
    [undefined, 'Bearer k'],
  );
});

test('each way in which a service fails has its name, and frees its place', async (t) => {
  const service = await startModelService(t);
  const elsewhere = await startModelService(t);
  const route = createConfiguredTELKReasoning({ env: service.environment });
  const miscited = 'model cited unknown or duplicate evidence';
  const cases: [ModelBehaviour, number, string][] = [
    [(response) => response.writeHead(500).end(), 502, 'remote model service failed (HTTP 500)'],
    [
      (response) => response.writeHead(307, { location: elsewhere.endpoint }).end(),
      502,
      'remote model service failed (HTTP 0)',
    ],
    [(response) => response.end('<html>'), 502, 'invalid model service JSON'],
    [(response) => response.end('null'), 502, 'invalid model response'],
    [flooding, 502, 'invalid model response'],
    [saying('x'.repeat(12_001)), 502, 'invalid model response'],
    [saying('Sundays, I think.'), 422, 'model did not produce a structured result'],
    [answering(' '), 422, 'structured model answer invalid'],
    [answering('A', Array(9).fill('times')), 422, 'structured model answer invalid'],
    [answering('A', ['times', 'times']), 422, miscited],
    [answering('A', ['long']), 422, miscited],
    [answering('A', ['duty']), 422, miscited],
  ];
  for (const [behaviour, status, message] of cases) {
    service.behaviour = behaviour;
    await fails(route.infer(REQUEST), status, message);
  }
  assert.deepEqual(elsewhere.calls, []);
  assert.deepEqual([route.status().inFlight, route.status().completed], [0, 0]);

  elsewhere.stop();
  const missing = createConfiguredTELKReasoning({ env: elsewhere.environment });
  await fails(missing.infer(REQUEST), 503, 'model service unavailable (ECONNREFUSED)');
  const env = { ...service.environment, TELK_MODEL_API_KEY: 'hidden\nkey' };
  const garbled = createConfiguredTELKReasoning({ env }).infer(REQUEST);
  await fails(garbled, 502, 'remote model service failed (HTTP 0)');
});

test('a call ends at its time-out also in the middle of the body, and when it is aborted', async (t) => {
  const service = await startModelService(t);
  const closing = new AbortController();
  service.behaviour = (response, { asked }) => {
    if (asked.task === 'Stall in the body') response.write('{"choices":');
    if (asked.task === 'Wait for the end') closing.abort();
  };
  const settings = { endpoint: service.endpoint, model: 'large' };
  const { infer } = createOpenAICompatibleTELKProvider({ ...settings, timeoutMs: 1000 });
  const patient = createOpenAICompatibleTELKProvider(settings);
  await Promise.all([
    fails(infer(REQUEST), 504, 'model service timeout'),
    fails(infer({ ...REQUEST, question: 'Stall in the body' }), 504, 'model service timeout'),
    fails(
      patient.infer({ ...REQUEST, question: 'Wait for the end' }, closing),
      503,
      'model service unavailable (Stopped)',
    ),
  ]);
});

test('the router chooses by capability and role, and a weak model only when allowed', async () => {
  const weak = provider('weak', { capabilities: ['general'], developmentOnly: true });
  const providers = [
    provider('records', { capabilities: ['document-control'] }),
    provider('books', { roleIds: ['accountant'] }),
    weak,
  ];
  const chosen = async (request: Partial<ReasoningRequest>, options = {}) =>
    (await createTELKReasoningRouter({ providers, ...options }).infer({ ...REQUEST, ...request }))
      .routerProvider;
  const none = 'capable inference provider is not configured';
  const fallback = { allowWeakDevelopmentFallback: true };
  assert.equal(await chosen({ templateId: 'document-controller' }), 'records');
  assert.equal(await chosen({ templateId: 'accountant', kind: 'workforce_manager' }), 'books');
  assert.equal(await chosen({ kind: 'software_engineer' }, fallback), 'weak');
  await fails(chosen({ kind: 'software_engineer' }), 503, none);
  await fails(chosen({}, { ...fallback, requiredProvider: 'books' }), 503, none);
  await fails(
    chosen({ kind: 'workforce_manager' }),
    503,
    'development-only reasoning does not meet required model capability',
  );
  await fails(chosen({ question: ' 123456789 ' }), 400, 'missing scoped reasoning task');
  await fails(chosen({ evidence: {} as never }), 400, 'invalid evidence');
  assert.throws(() => createTELKReasoningRouter({ providers: [weak, weak] }), /duplicate model/);
});

test('the router refuses a call over its cap at once, and a receipt that is not sound', async () => {
  let receipt = RECEIPT;
  const providers = [provider('only', { infer: async () => receipt })];
  const { infer, status } = createTELKReasoningRouter({ providers, maxConcurrent: 2 });
  await Promise.all([
    infer(REQUEST),
    infer(REQUEST),
    fails(infer(REQUEST), 429, 'model capacity busy'),
  ]);
  for (const change of [{ employeeId: 'other' }, { cpuOnly: false }, { answer: ' ' }]) {
    receipt = { ...RECEIPT, ...change };
    await fails(
      infer(REQUEST),
      502,
      'provider produced an invalid organization-scoped reasoning receipt',
    );
  }
  receipt = { ...RECEIPT, citationStatus: 'unverified_model_output_blocked' };
  await fails(infer(REQUEST), 422, 'model could not complete the professional task');
  assert.deepEqual([status().completed, status().lastProvider], [2, 'only']);
});
