import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import { refusal } from '../../node-runtime/common/refusal.js';
import { createAssistantVoice } from '../../node-runtime/voice/assistant-voice.js';
import { createReportVoiceService } from '../../node-runtime/voice/report-voice.js';
import { createVESKHUDService } from '../../node-runtime/voice/vesk-hud-service.js';
import { createVESKManagerVoice } from '../../node-runtime/voice/vesk-manager-voice.js';
import { createVESKUnifiedProviderVoice } from '../../node-runtime/voice/vesk-unified-provider-voice.js';
import type { BridgeWorkReceipt } from '../../public/ai-bridge/bridge-answers.js';
import { fieldsOf } from '../../public/common/fields.js';
import { requestOf } from '../support/accounts.js';
import { handedBack, scriptedVoice, silence, VESK } from '../support/voices.js';
import { openWorkforce, QUESTION } from '../support/workforce.js';

const MINUTE = 60_000;

async function openVoices(t: TestContext) {
  const workforce = await openWorkforce(t);
  const { organizationId: org, authority, loadOrganization, writeToRoom } = workforce;
  const { voice, calls } = scriptedVoice();
  const time = { now: Date.UTC(2030, 0, 1, 3) };
  const given = {
    authorize: workforce.accounts.auth.authorizeAIManager,
    authority,
    loadOrganization,
    writeToRoom,
    voice,
    clock: () => time.now,
  };
  const owner = requestOf(workforce.token);
  const answerOf = async (employeeId: string, request = owner) =>
    handedBack(await workforce.executor.execute(request, org, { employeeId, question: QUESTION }));
  const join = async (name: string, role: string) =>
    requestOf((await workforce.addMember(name, role)).token);
  return { ...workforce, org, owner, given, calls, time, answerOf, join };
}

function managerVoice(
  { given, org }: Awaited<ReturnType<typeof openVoices>>,
  changed: object = {},
) {
  const status = {
    organizationId: org,
    managedBy: 'VESK',
    externalEffectsAuthorized: false,
    activeMissions: 1,
    completedMissions: 2,
    blockedMissions: 3,
    awaitingEnrollment: 4,
    reviewRequiredWorklogs: 5,
    monitoringEnabled: true,
    ...changed,
  };
  return createVESKManagerVoice({ ...given, manager: { status: async () => status } });
}

test('jobs are spoken one at a time, two may wait, and a cancelled one stays cancelled', async (t) => {
  const voices = await openVoices(t);
  const { org, owner, calls } = voices;
  const admin = await voices.join('Adam', 'admin');
  const service = managerVoice(voices);
  const queue = async (request = owner) => (await service.queue(request, org, {})).jobId;
  const stateOf = async (jobId: string) => {
    await settled();
    return (await service.status(owner, org, jobId)).state;
  };

  const [running, skipped] = [await queue(), await queue()];
  assert.deepEqual([await stateOf(running), await stateOf(skipped)], ['running', 'pending']);
  await assert.rejects(queue(admin), { status: 429 });
  for (const call of [service.status, service.audio, service.cancel]) {
    await assert.rejects(call(admin, org, running), { status: 404 });
  }
  const other = await voices.accounts.createOrganization(voices.token, 'Choir');
  await assert.rejects(service.status(owner, other.id, running), { status: 404 });

  await service.cancel(owner, org, skipped);
  await service.cancel(owner, org, running);
  assert.equal(calls[0]?.signal?.aborted, true);
  const [broken, heard] = [await queue(), await queue()];
  assert.equal(await stateOf(broken), 'pending');
  calls[0]?.finish();
  assert.deepEqual(
    [await stateOf(running), await stateOf(broken), calls.length],
    ['cancelled', 'running', 2],
  );
  await assert.rejects(service.audio(owner, org, running), { status: 409 });

  calls[1]?.finish(Buffer.from('no audio'));
  assert.equal(await stateOf(broken), 'failed');
  assert.equal((await service.cancel(owner, org, broken)).state, 'failed');
  calls[2]?.finish();
  await settled();
  assert.deepEqual(await service.audio(owner, org, heard), silence());

  const slow = await queue();
  voices.time.now += 25 * MINUTE;
  assert.equal(await stateOf(heard), 'ready');
  voices.time.now += 1;
  await assert.rejects(stateOf(heard), { status: 404 });
  assert.equal(await stateOf(slow), 'running');
});

test('of many recordings the oldest are forgotten', async (t) => {
  const voices = await openVoices(t);
  const { org, owner, calls } = voices;
  const service = managerVoice(voices);
  const jobs: string[] = [];
  for (let count = 0; count < 17; count += 1) {
    jobs.push((await service.queue(owner, org, {})).jobId);
    await settled();
    calls[count]?.finish();
    await settled();
  }
  const heard = await Promise.allSettled(jobs.map((job) => service.audio(owner, org, job)));
  assert.deepEqual(
    heard.map(({ status }) => status === 'fulfilled'),
    jobs.map((_job, index) => index >= 2),
  );
});

test("the manager's narration is made of its status alone", async (t) => {
  const voices = await openVoices(t);
  const { org, owner, calls } = voices;
  const cases: [changed: object, body: unknown, status: number][] = [
    [{}, { text: '' }, 400],
    [{}, [], 400],
    [{ organizationId: randomUUID() }, {}, 403],
    [{ managedBy: 'Other' }, {}, 502],
    [{ blockedMissions: 0.5 }, {}, 502],
    [{ activeMissions: 'many' }, {}, 502],
  ];
  for (const [changed, body, status] of cases) {
    await assert.rejects(managerVoice(voices, changed).queue(owner, org, body), {
      status,
      message: /^VESK_MANAGER_VOICE: /,
    });
  }
  await assert.rejects(managerVoice(voices).queue(await voices.join('Edna', 'editor'), org, {}), {
    status: 403,
  });
  await managerVoice(voices).queue(owner, org, {});
  assert.deepEqual(
    calls.map(({ text }) => text),
    [
      "This is VESK. Your organization's autonomous workforce report: 1 active missions, 2 completed missions, 3 blocked missions, and 4 proposed employees awaiting authorization. 5 work products still require independent review. Continuous internal management is enabled. No professional approval or external action is implied by this report. End of briefing.",
    ],
  );
});

test('only the words that were signed for this member are stored or spoken', async (t) => {
  const voices = await openVoices(t);
  const { org, owner, given, calls, answerOf, model } = voices;
  const hud = createVESKHUDService(given);
  const assistant = createAssistantVoice(given);
  const { employeeId, grantId } = await voices.employ(VESK);
  const answer = await answerOf(employeeId);
  const ofAdmin = await answerOf(employeeId, await voices.join('Adam', 'admin'));
  const ofMara = await answerOf(voices.employeeId);
  model.answer = () => ({ cpuOnly: false, remoteManaged: true });
  const ofService = await answerOf(employeeId);
  const forged = { ...answer.signed, receipt: { ...answer.signed.receipt, outcome: 'failed' } };

  // An editor can give anybody the manager's name and role.
  await voices.writeAs(randomUUID(), 'ai-employee', VESK, voices.employeeId);

  const cases: [body: object, storing: RegExp, speaking: RegExp][] = [
    [{ ...answer, response: answer.response.replace('R', 'W') }, /differs/, /do not match/],
    [{ ...answer, sourceHashes: [] }, /differs/, /do not match/],
    [ofService, /differs/, /do not match/],
    [ofAdmin, /does not belong/, /different member/],
    [{ ...ofMara, employeeId }, /does not belong/, /different member/],
    [ofMara, /not enrolled/, /must belong/],
    [{ ...answer, signed: forged }, /does not verify/, /does not verify/],
    [{ ...answer, signed: { receipt: answer.signed.receipt } }, /receipt required/, /^Unsigned/],
    [{ ...answer, extra: 1 }, /^Invalid/, /^Invalid/],
    [{ ...answer, response: 'a'.repeat(1401) }, /differs/, /^Invalid/],
    [{ ...answer, question: 'Who is the treasurer?' }, /differs/, /^Invalid/],
  ];
  for (const [body, storing, speaking] of cases) {
    await assert.rejects(hud.saveReply(owner, org, body), { message: storing });
    await assert.rejects(assistant.queue(owner, org, body), { message: speaking });
  }
  assert.deepEqual([await voices.records('ai-worklog'), calls], [[], []]);

  const { jobId } = await assistant.queue(owner, org, answer);
  assert.equal((await assistant.queue(owner, org, answer)).jobId, jobId);
  assert.equal(
    calls[0]?.text,
    `This is VESK for Rowing club. This answer needs human review. ${answer.response}`,
  );
  calls[0]?.fail(new Error('x'.repeat(200)));
  await settled();
  assert.equal((await assistant.status(owner, org, jobId)).message.length, 180);
  const again = await assistant.queue(owner, org, answer);
  assert.deepEqual(
    (await assistant.list(owner, org)).jobs.map((job) => job.jobId),
    [again.jobId, jobId],
  );

  await voices.authority.revoke({ organizationId: org, requester: voices.requester, grantId });
  await assert.rejects(assistant.queue(owner, org, answer), { message: /not enrolled/ });
});

test('context and readiness say what VESK still lacks, and an editor may only look', async (t) => {
  const voices = await openVoices(t);
  const { org, owner, given } = voices;
  const hud = createVESKHUDService(given);
  const { readiness } = createAssistantVoice(given);
  const empty = await voices.accounts.createOrganization(voices.token, 'Choir');
  assert.match((await readiness(owner, empty.id)).reason, /no synchronized VESK workspace/);
  await assert.rejects(hud.context(owner, empty.id), { status: 409 });
  assert.match((await readiness(owner, org)).reason, /not enrolled/);
  await assert.rejects(hud.context(owner, org), { status: 409 });
  const vesk = await voices.hire(VESK);
  assert.match((await readiness(owner, org)).reason, /owner-granted/);
  await voices.grant(vesk);
  assert.equal((await readiness(owner, org)).available, true);

  const namesake = await voices.hire({ name: 'VESK' });
  await assert.rejects(hud.context(owner, org), { status: 409 });
  await voices.write('ai-employee', { executionState: 'revoked' }, namesake);
  const editor = await voices.join('Edna', 'editor');
  for (const [request, may] of [
    [owner, true],
    [editor, false],
  ] as const) {
    const { veskEmployeeId, canExecute } = await hud.context(request, org);
    assert.deepEqual([veskEmployeeId, canExecute], [vesk, may]);
  }
  await assert.rejects(hud.saveReply(editor, org, {}), { status: 403 });
  await assert.rejects(hud.generateBriefing(editor, org, 'weekly'), { status: 403 });
  await assert.rejects(readiness(editor, org), { status: 403 });
  await assert.rejects(hud.generateBriefing(owner, org, 'daily'), {
    message: 'Invalid report mode',
  });
});

test('a briefing is spoken only while its records still give the same words', async (t) => {
  const voices = await openVoices(t);
  const { org, owner, given, calls, write } = voices;
  const environment = { VESK_BRIEFING_TIME_ZONE: 'America/Vancouver' };
  const hud = createVESKHUDService({ ...given, environment });
  const reports = createReportVoiceService(given);
  await write('task', { title: 'Mend the oars' });
  const brief = () => hud.generateBriefing(owner, org, 'morning');
  const queue = (reportId: string, request = owner) => reports.queue(request, org, { reportId });

  const edits: [patch: Record<string, unknown>, message: RegExp][] = [
    [{ transcript: 'Another transcript' }, /source changed/],
    [{ voiceTranscript: "This is VESK's wish. End of briefing." }, /source changed/],
    [{ sourceIds: [] }, /source changed/],
    [{ timeZone: 'Nowhere' }, /cannot be source-verified/],
    [{ voiceTranscript: 'Send money' }, /cannot be narrated/],
    [{ organizationId: randomUUID() }, /cannot be narrated/],
  ];
  for (const [patch, message] of edits) {
    const { reportId } = await brief();
    await write('ai-report', patch, reportId);
    await assert.rejects(queue(reportId), { message });
  }

  const { reportId, day } = await brief();
  assert.equal(day, '2029-12-31');
  await assert.rejects(queue(reportId, await voices.join('Adam', 'admin')), { status: 403 });
  const held = await queue(reportId);
  assert.match(calls[0]?.text ?? '', /^This is VESK's morning.*Mend the oars/s);
  calls[0]?.fail(refusal(503, 'VESK voice requires 3500 MB available RAM'));
  await settled();
  assert.equal((await reports.status(owner, org, held.jobId)).state, 'held-for-memory');
  const { jobId } = await queue(reportId);
  calls[1]?.finish();
  await settled();
  assert.deepEqual(await queue(reportId), { jobId, state: 'ready' });
  await write('task', { title: 'Paint the shed' });
  await assert.rejects(queue(reportId), { status: 409 });
});

test('a coordination attributes each answer, and its summary is spoken to its own member', async (t) => {
  const voices = await openVoices(t);
  const { org, owner, given, calls, requester } = voices;
  const prompts: unknown[] = [];
  const service = createVESKUnifiedProviderVoice({
    ...given,
    bridge: {
      async run({ input }) {
        const { provider, scope, prompt } = fieldsOf(input);
        prompts.push(prompt);
        if (provider === 'xai') throw refusal(502, 'Grok is down');
        if (provider === 'mistral') throw new Error('An internal detail');
        return {
          organizationId: org,
          requestedBy: provider === 'gemini' ? randomUUID() : requester.userId,
          provider,
          scope,
          text: `Row\n\u0001 hard ${'a'.repeat(3000)}`,
          externalActionExecuted: false,
          requiresHumanReview: true,
        } as BridgeWorkReceipt;
      },
    },
  });
  const to = (provider: string, changed: object = {}) => ({
    provider,
    scope: 'personal',
    purpose: 'review',
    prompt: ' Review our plan ',
    ...changed,
  });
  const coordinate = (assignments: object[], changed: object = {}) =>
    service.coordinate(owner, org, {
      assignments,
      corraDraftRequested: false,
      consentToExternalTransfer: true,
      ...changed,
    });

  const refusals: [assignments: object[], changed: object, message: RegExp][] = [
    [[], {}, /One to three/],
    [[to('ollama')], { consentToExternalTransfer: false }, /One to three/],
    [[to('openai'), to('ollama', { model: 'x' })], {}, /Invalid AI assignment/],
    [[to('openai'), to('openai')], {}, /duplicated/],
    [[to('copilot')], {}, /duplicated/],
    [[to('openai', { prompt: ' nine char ' })], {}, /duplicated/],
  ];
  for (const [assignments, changed, message] of refusals) {
    await assert.rejects(coordinate(assignments, changed), { status: 400, message });
  }
  assert.deepEqual(prompts, []);
  await assert.rejects(coordinate([to('gemini')]), { status: 502, message: /No AI provider/ });
  assert.deepEqual(prompts, ['Review our plan']);

  const whole = await coordinate(
    [to('openai'), to('openai', { scope: 'organization' }), to('ollama')],
    { corraDraftRequested: true },
  );
  assert.deepEqual([whole.complete, whole.documentDraft?.length], [true, 6000]);
  assert.match(whole.documentDraft ?? '', /^## ChatGPT — review\nRow/);
  assert.match(whole.voiceText, /coordinated 3 external AI assignments\. .*Corra has not/);

  const { coordinationId, complete, failures, documentDraft } = await coordinate([
    to('xai'),
    to('anthropic'),
    to('mistral'),
  ]);
  assert.deepEqual(
    [complete, documentDraft, failures.map(({ error }) => error)],
    [false, null, ['Grok is down', 'Provider unavailable']],
  );
  const queue = (request = owner) => service.queueVoice(request, org, { coordinationId });
  await assert.rejects(service.queueVoice(requestOf(), org, { coordinationId, text: 'Say this' }), {
    status: 400,
  });
  await assert.rejects(queue(await voices.join('Adam', 'admin')), { status: 404 });
  const { jobId } = await queue();
  assert.equal((await queue()).jobId, jobId);
  assert.equal(
    calls[0]?.text,
    `This is VESK. I coordinated 1 external AI assignment. Claude provided an unverified review. Its opening says: Row hard ${'a'.repeat(161)}. Read the full attributed response before approving any conclusions. The results have not been independently verified or approved. End of VESK briefing.`,
  );
  await service.cancelVoice(owner, org, jobId);
  assert.notEqual((await queue()).jobId, jobId);
  voices.time.now += 20 * MINUTE + 1;
  await assert.rejects(queue(), { status: 404 });
});
