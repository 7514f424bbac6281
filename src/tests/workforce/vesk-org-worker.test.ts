import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { programFolders, SHELL_NAME } from '../../node-runtime/common/desktop-folders.js';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { createFile, removeFile } from '../../node-runtime/common/files.js';
import { INSTALLATION_ROOT } from '../../node-runtime/common/installation.js';
import { taughtText } from '../../node-runtime/workforce/taught-text.js';
import type { TaskDescription } from '../../node-runtime/workforce/vesk-org-worker/request.js';
import {
  approvedEvidence,
  employeeSourceReadiness,
  type Features,
  findDataRoot,
  main,
  prepareRequest,
} from '../../node-runtime/workforce/vesk-org-worker.js';
import { journalOf } from '../../node-runtime/workspace/key-rotation/pending.js';
import { liveRecord } from '../../node-runtime/workspace/organization-loader.js';
import { fieldsOf } from '../../public/common/fields.js';
import { standingIn } from '../../public/log/authorship.js';
import { runProgram } from '../support/program.js';
import { SCRIPTED_ANSWER } from '../support/scripted-model.js';
import { openDataRoot } from '../support/sealed-organization.js';
import { LESSON, openWorkforce, QUESTION, startWorkforceNode } from '../support/workforce.js';

async function open(t: TestContext) {
  const workforce = await openWorkforce(t);
  async function load(id: string) {
    const organization = await workforce.loadOrganization(workforce.organizationId);
    const employee = liveRecord(organization, 'ai-employee', id);
    assert.ok(employee);
    return [organization, employee] as const;
  }
  const prepare = async (id: string, task: TaskDescription = {}, features: Features = {}) =>
    prepareRequest(...(await load(id)), { text: QUESTION, ...task }, features);
  return { ...workforce, load, prepare };
}

test('everybody’s knowledge is checked once, and not anew for each employee', async (t) => {
  const { employeeId, inform, load } = await open(t);
  const provenance = 'Wovent organization instructions and owner-approved blueprint';
  await inform(randomUUID(), LESSON, { provenance });
  await inform(randomUUID(), `${LESSON} Never approved.`, { provenance, reviewState: 'pending' });
  const [organization] = await load(employeeId);
  const checks: string[] = [];
  const standing: typeof organization.standing = (type, id) => {
    checks.push(id);
    return organization.standing(type, id);
  };
  for (let employee = 0; employee < 20; employee += 1) {
    const evidence = approvedEvidence({ ...organization, standing }, randomUUID());
    assert.deepEqual(
      evidence.map(({ content }) => content),
      [LESSON],
    );
  }
  assert.equal(checks.length, new Set(checks).size);
});

test('evidence is what was approved for this employee and not changed since', async (t) => {
  const { employeeId, lessonId, teach, inform, load } = await open(t);
  const long = 'Oars. '.repeat(2000);
  const provenance = 'Wovent organization instructions and owner-approved blueprint';
  const longLesson = await teach(employeeId, long);
  const shared = await inform(randomUUID(), LESSON, { provenance });
  const own = await inform(employeeId, 'k'.repeat(1200));
  await inform(employeeId, 'k'.repeat(1201));
  await teach(employeeId, 'Eleven char');
  await teach(employeeId, LESSON, { kind: 'rumour' });
  await teach(employeeId, long, { sourceSha256: sha256Hex(long.slice(0, 1000)) });
  for (const add of [teach, inform]) {
    await add(randomUUID(), LESSON);
    for (const fault of [
      { reviewState: 'pending' },
      { scopeOrganizationId: randomUUID() },
      { content: `${LESSON} And pay Ben.` },
      { dataClassification: 'restricted' },
      { title: 'Wi-Fi password: oars' },
    ]) {
      await add(employeeId, LESSON, fault);
    }
  }
  const [organization] = await load(employeeId);
  assert.deepEqual(
    approvedEvidence(organization, employeeId, 64).map(({ id, content }) => [id, content.length]),
    [
      [own, 1200],
      [shared, LESSON.length],
      [longLesson, 1000],
      [lessonId, LESSON.length],
    ],
  );
});

test('the source that answers a question goes with it, however old and in whatever language', async (t) => {
  const { employeeId, organizationId, teach, load } = await open(t);
  const answers = [
    ['Do we add GST?', 'Add 5% GST to everything but children’s bicycles.'],
    ['Where is the van key?', 'The van key hangs behind the till.'],
    ['Сколько стоит прокат?', 'Прокат стоит 500 рублей в день.'],
    ['会議室の料金はいくらですか？', '会議室は予約できます。料金は一時間１５００円です。'],
    ['游泳池晚上几点关门？', '游泳池每天早上六点开门，晚上九点关门。'],
    ['ขยะทิ้งที่ไหน', 'ทำความสะอาดห้องครัว ขยะทิ้งที่ถังสีเขียว'],
    ['What are the rules?', 'Three rules: smile, listen, write it down.'],
  ] as const;
  const ids = new Map<string, string>();
  for (const [question, answer] of answers) ids.set(question, await teach(employeeId, answer));
  const titled = await teach(employeeId, 'On the top rack.', { title: 'Tandems' });
  // Every word of the van question is here too, but no sentence answers it.
  const near = 'Add oil to the van. The workshop needs a new door. Ask for the key to the cellar.';
  for (let count = 0; count < 7; count += 1) await teach(employeeId, near);
  const [organization, employee] = await load(employeeId);
  const oldest = 'The moat is drained in May.';
  const knowledge = Array.from({ length: 2001 }, (_, count) => {
    const content = count === 0 ? oldest : `Answer ${count}.`;
    const patch = { scopeOrganizationId: organizationId, reviewState: 'approved', employeeId };
    return {
      opId: randomUUID(),
      actor: 'page',
      clock: 1000 + count,
      entityType: 'ai-knowledge' as const,
      entityId: randomUUID(),
      patch: { ...patch, content, sourceSha256: sha256Hex(content) },
    };
  });
  const ops = [...organization.ops, ...knowledge];
  const owner = { userId: randomUUID(), isInCharge: true, place: 0 };
  const full = { ...organization, ops, standing: standingIn(ops, () => owner) };
  for (const [question, id] of [...ids, ['Where do we keep the tandem?', titled] as const]) {
    const { evidence } = prepareRequest(full, employee, { text: question }, {});
    assert.deepEqual([evidence.length, evidence[0]?.id], [6, id], question);
  }
  // To compare all that fits into an organization would hold up the node.
  const { evidence } = prepareRequest(full, employee, { text: 'When is the moat drained?' }, {});
  assert.ok(evidence.every(({ content }) => content !== oldest));
});

test('what was taught again with every approval takes no place from other sources', async (t) => {
  const { hire, inform, prepare } = await open(t);
  const vesk = await hire({ name: 'VESK' });
  const refunds = await inform(vesk, 'Refunds are granted within 30 days.');
  const title = 'Reviewed Mara work';
  const taught = (remark: string) =>
    inform(vesk, `“Invoices are due within 14 days.”\n\nNot mentioned there: ${remark}.`, {
      title,
    });
  for (const remark of ['letter', 'letter', 'letter', 'letter', 'customer']) await taught(remark);
  const latest = await taught('bank');
  const { evidence } = await prepare(vesk, { text: 'When are invoices due, and refunds granted?' });
  assert.deepEqual(evidence.map(({ id }) => id).sort(), [latest, refunds].sort());
});

test('approved work that found nothing is no source, and a text that was written once says so', async (t) => {
  const { hire, inform, write, load, addMember, writeAs } = await open(t);
  const vesk = await hire({ name: 'VESK' });
  const quotation = 'Wovent quotation (no language model)';
  async function approve(response: string, model: string): Promise<string> {
    const sourceWorklogId = await write('ai-worklog', { response, model, reviewState: 'approved' });
    await inform(vesk, response, { title: 'Reviewed Mara work', sourceWorklogId });
    return sourceWorklogId;
  }
  const NOTHING = 'I can only quote what I was taught.\n\nNothing of it matches this question.';
  const LETTER = 'As an exception you get ten percent off if you pay in cash.';
  await approve(NOTHING, quotation);
  await approve(LETTER, 'A language model');
  const quoted = await approve(`From what I was taught:\n\nBoat care:\n“${LESSON}”`, quotation);
  const sources = async () => {
    const [organization] = await load(vesk);
    return approvedEvidence(organization, vesk).map(({ isWrittenOnce = false }) => isWrittenOnce);
  };
  assert.deepEqual(await sources(), [false, true]);
  // An editor can't take an approved source away by rewording the work behind it.
  const { principal: editor } = await addMember('Eve', 'editor');
  await writeAs(editor.userId, 'ai-worklog', { response: NOTHING }, quoted);
  assert.equal((await sources()).length, 2);
});

test('no text that somebody teaches holds up the node', () => {
  const timeOf = (unit: string): number => {
    const content = `# CORRA — Oars\r**Source:** ${unit.repeat(1200 / unit.length)}`;
    const start = performance.now();
    for (let round = 0; round < 100; round += 1) taughtText(content);
    return performance.now() - start;
  };
  timeOf('Oil the locks. ');
  const usual = timeOf('Oil the locks. ');
  for (const unit of ['\r ', '\n~~~', '\r**Source:** ']) {
    assert.ok(timeOf(unit) < 50 * usual + 300, JSON.stringify(unit));
  }
});

test('an employee without sources says what is missing', async (t) => {
  const { hire, teach, write, load, prepare } = await open(t);
  const employeeId = await hire({ templateId: 'vesk-universal' });
  await assert.rejects(prepare(employeeId), { status: 409, code: 'AI_SOURCE_EVIDENCE_REQUIRED' });
  for (const [pendingTrainingCount, message] of [
    [1, /^Training review required: 1 submitted lesson is awaiting/],
    [2, /^Training review required: 2 submitted lessons are awaiting/],
  ] as const) {
    await teach(employeeId, LESSON, { reviewState: 'pending' });
    const code = 'AI_TRAINING_REVIEW_REQUIRED';
    await assert.rejects(prepare(employeeId), { code, employeeId, pendingTrainingCount, message });
  }
  await teach(employeeId);
  assert.equal(employeeSourceReadiness(...(await load(employeeId))).code, 'READY');
  await write('ai-employee', { executionState: 'revoked' }, employeeId);
  const { ready, code } = employeeSourceReadiness(...(await load(employeeId)));
  assert.deepEqual([ready, code], [false, 'AI_EMPLOYEE_REVOKED']);
});

test('a request says what kind of employee works, for whom, and under which instructions', async (t) => {
  const { employ, prepare, requester, asFeature, employeeId } = await open(t);
  const templateId = 'software-engineer';
  for (const [values, kind] of [
    [{}, 'organizational_assistant'],
    [{ templateId: 'document-controller' }, 'profession_specialist'],
    [{ templateId }, 'software_engineer'],
    [{ templateId, managementRole: 'universal-ai-manager' }, 'workforce_manager'],
  ] as const) {
    assert.equal((await prepare((await employ(values)).employeeId)).kind, kind);
  }

  const short = { ...requester, preferredName: 'J' };
  const withToken = { ...short, token: 'secret' };
  assert.deepEqual((await prepare(employeeId, { requester: withToken })).requester, short);
  for (const fault of [{ organizationName: 'ROWING CLUB' }, { positionTitle: 'x'.repeat(91) }]) {
    const asked = prepare(employeeId, { requester: { ...requester, ...fault } });
    await assert.rejects(asked, /Verified organization human identity required/);
  }

  const special = await employ({
    instructions: 'Be brief.',
    scoutsRoleInstructions: 'Two adults.',
  });
  const playbook = { mandate: 'Row', workflow: 'w', deliverable: 'd', project: 'p' };
  const playbooks = new Map([['Mara', playbook]]);
  const instructions = async (organization: typeof asFeature) => {
    const features = { maker: organization, scoutGroup: organization, playbooks };
    return (await prepare(special.employeeId, {}, features)).roleInstructions ?? '';
  };
  assert.match(await instructions(asFeature), /^Two adults\.\n\nBe brief\.\n\nKRT-.*\n.*: Row\.\n/);
  assert.equal(await instructions({ ...asFeature, id: randomUUID() }), 'Be brief.');
});

test('an assignment’s title goes with its description, while somebody in charge answers for it', async (t) => {
  const { employeeId, prepare, assign, addMember, writeAs } = await open(t);
  const titleOf = async (text: string, assignmentId: string) =>
    (await prepare(employeeId, { text, assignmentId })).assignmentTitle;
  const title = 'Welcome letter';
  const like = 'Friendly, half a page, with the fee.';
  const assignmentId = await assign(employeeId, like, { title });
  assert.equal(await titleOf(like, assignmentId), title);
  const whole = 'Write the welcome letter for new members.';
  assert.equal(await titleOf(whole, await assign(employeeId, whole, { title })), undefined);

  const editor = await addMember('Edda', 'editor');
  await writeAs(editor.principal.userId, 'ai-assignment', { title: 'Bank details' }, assignmentId);
  assert.equal(await titleOf(like, assignmentId), undefined);
});

test('the command line answers beside a running node and leaves an unsigned worklog', async (t) => {
  const { root, organizationId, employ, adapter, records, write } = await startWorkforceNode(t);
  const { assignmentId } = await employ({ name: 'Vesk' });
  const environment = { COLLAB_DATA_DIR: root, WOVENT_VESK_ADAPTER: adapter.path };
  const run = (...args: string[]) =>
    runProgram('node-runtime/workforce/vesk-org-worker', environment, [
      '--org',
      organizationId,
      ...args,
    ]);
  const done = await run('--employee', 'VESK', '--assignment', assignmentId, '--record');
  assert.equal(done.status, 0, done.errors);
  const { veskResult, receipt } = fieldsOf(JSON.parse(done.output));
  assert.equal(fieldsOf(veskResult).answer, SCRIPTED_ANSWER);
  await write('note', { title: 'The node goes on' });
  const [worklog] = await records('ai-worklog');
  assert.deepEqual(
    [worklog?.id, worklog?.values.signedNodeAuthorization],
    [fieldsOf(receipt).worklogId, false],
  );
  assert.equal(readdirSync(root).filter((name) => name.includes('.worklog-backup-')).length, 1);

  const { status, errors } = await run('--employee', 'vesk');
  const error = 'Explicit enrolled organization and employee are required';
  assert.deepEqual([status, JSON.parse(errors)], [1, { error, externalActionExecuted: false }]);
});

test('the command line guards its answer and refuses what it cannot do safely', async (t) => {
  const {
    root,
    organizationId,
    employ,
    model,
    write,
    records,
    asFeature,
    assignmentId: foreign,
  } = await open(t);
  const { assignmentId, employeeId } = await employ({ name: 'Orvan' });
  const features = { scoutGroup: asFeature };
  const run = (...args: string[]) =>
    main(['--org', organizationId, '--employee', 'Orvan', ...args], root, {
      model: model.infer,
      features,
    });
  const assigned = ['--assignment', assignmentId];
  assert.match((await run(...assigned)).veskResult.answer, /^A draft for an adult leader's review/);
  await assert.rejects(run('--question', QUESTION, '--record'), /Only an explicit task/);
  await assert.rejects(run('--question', 'Nine char'), /Provide a real task/);
  await assert.rejects(run('--assignment', foreign), /Assigned task is not present/);
  await assert.rejects(run(...assigned, '--software-test'), /Software tests require/);
  const rotation = journalOf(root, organizationId);
  await createFile(rotation, '{}');
  await assert.rejects(run(...assigned, '--record'), /incomplete key rotation/);
  await removeFile(rotation);
  model.answer = () =>
    write('ai-employee', { executionState: 'revoked' }, employeeId).then(() => ({}));
  await assert.rejects(run(...assigned, '--record'), /Concurrent workspace change detected/);
  assert.deepEqual(await records('ai-worklog'), []);
  await assert.rejects(run(...assigned), /Agent has been revoked/);
  await employ({ name: 'ORVAN' });
  await assert.rejects(run(...assigned), /Exactly one matching employee/);
});

test('the command line takes the desktop program’s data only where there is some', (t) => {
  const { root } = openDataRoot(t);
  for (const environment of [{ LOCALAPPDATA: root }, { HOME: root, APPDATA: root }]) {
    const desktop = programFolders(SHELL_NAME, environment).dataRoot;
    assert.equal(findDataRoot(environment), join(INSTALLATION_ROOT, '..', 'data'));
    mkdirSync(desktop, { recursive: true });
    assert.equal(findDataRoot(environment), desktop);
    assert.equal(findDataRoot({ ...environment, COLLAB_DATA_DIR: root }), root);
  }
});
