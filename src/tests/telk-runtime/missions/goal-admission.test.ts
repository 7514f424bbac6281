import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createTELKGoalAdmission } from '../../../node-runtime/telk-runtime/missions/goal-admission.js';
import { createPlanningResolvers } from '../../../node-runtime/workforce/planning-resolvers.js';
import { refuses } from '../../support/accounts.js';
import { openMissions } from '../../support/missions.js';

const OBJECTIVE = 'Get the trailers ready for the regatta';

const planStep = (assignmentId: string, ...dependsOn: string[]) => ({ assignmentId, dependsOn });

async function openPlanning(t: TestContext) {
  const m = await openMissions(t);
  const resolvePrincipal = m.accounts.auth.currentAIPrincipal;
  const admission = createTELKGoalAdmission({
    ...createPlanningResolvers({ ...m, resolvePrincipal }),
    infer: m.model.infer,
    runner: m.runner,
  });
  const goal = { ...m.asker, objective: OBJECTIVE };
  const modelSays = (plan: unknown): void => {
    m.model.answer = () => ({ answer: typeof plan === 'string' ? plan : JSON.stringify(plan) });
  };
  const [a, b] = [m.assignmentId, await m.assign(m.employeeId, 'Grease the trailers’ axles')];
  return { ...m, admission, goal, modelSays, a, b };
}

test('only the plan that was reviewed becomes a mission', async (t) => {
  const { admission, goal, modelSays, a, b, ...m } = await openPlanning(t);
  const plan = { steps: [planStep(b, a), planStep(a)] };
  modelSays(plan);
  const { planSha256: expectedPlanSha256, proposedSteps } = await admission.preview(goal);
  assert.deepEqual(
    proposedSteps.map(({ assignmentId, dependsOn }) => ({ assignmentId, dependsOn })),
    plan.steps,
  );
  modelSays(`\`\`\`json\n${JSON.stringify(plan)}\n\`\`\``);
  assert.equal((await admission.preview(goal)).planSha256, expectedPlanSha256);
  const submit = (changed = {}) => admission.submit({ ...goal, expectedPlanSha256, ...changed });
  const changed = 'TELK_GOAL_ADMISSION: model plan changed after review; preview again';
  const describe = (description: string) => m.write('ai-assignment', { description }, b);

  await assert.rejects(submit({ expectedPlanSha256: undefined }), { status: 400 });
  await refuses(submit({ objective: `${OBJECTIVE} in May` }), 409, changed);
  await refuses(
    submit({ requester: (await m.addMember('Adam', 'admin')).principal }),
    409,
    changed,
  );
  modelSays({ steps: [planStep(b), planStep(a)] });
  await refuses(submit(), 409, changed);
  modelSays(plan);
  await describe('Sell the trailers at once');
  await refuses(submit(), 409, changed);
  assert.deepEqual(await m.missions(), []);

  await describe('Grease the trailers’ axles');
  await submit();
  await m.runAll();
  assert.deepEqual(
    (await m.records('ai-worklog')).map(({ values }) => values.assignmentId),
    [b, a],
  );
});

test('words that an editor changes while the model plans are not ordered', async (t) => {
  const { admission, goal, modelSays, b, ...m } = await openPlanning(t);
  const { principal: editor } = await m.addMember('Eve', 'editor');
  const plan = { answer: JSON.stringify({ steps: [planStep(b)] }) };
  modelSays(plan.answer);
  const { planSha256: expectedPlanSha256 } = await admission.preview(goal);
  m.model.answer = async () => {
    await m.writeAs(editor.userId, 'ai-assignment', { description: 'Sell the trailers' }, b);
    return plan;
  };
  await refuses(
    admission.submit({ ...goal, expectedPlanSha256 }),
    409,
    'TELK_GOAL_ADMISSION: model plan changed after review; preview again',
  );
  assert.deepEqual(await m.missions(), []);
});

test('the model can only choose and order what it was offered', async (t) => {
  const { admission, goal, modelSays, a, b, ...m } = await openPlanning(t);
  const ungranted = await m.assign(await m.hire());
  const invented = 'planner invented or duplicated an employee assignment';
  for (const [plan, text] of [
    ['Here is my plan: {}', 'planner did not produce an executable structured plan'],
    [{ steps: [planStep(a)], certified: true }, 'plan has invalid structure'],
    [{ steps: [] }, 'plan has invalid structure'],
    [{ steps: [planStep(ungranted)] }, invented],
    [{ steps: [planStep(a), planStep(a)] }, invented],
    [{ steps: [planStep(a, randomUUID())] }, invented],
    [{ steps: [{ ...planStep(a), scope: 'document.draft' }] }, invented],
    [{ steps: [planStep(a, b), planStep(b, a)] }, 'planner introduced cyclic dependencies'],
    [{ steps: [planStep(a, b)] }, 'planner dependency was not selected'],
  ] as const) {
    modelSays(plan);
    await refuses(admission.preview(goal), 422, `TELK_PLANNER: ${text}`);
  }
  m.model.answer = () => ({ employeeId: m.employeeId });
  await refuses(admission.preview(goal), 502, 'TELK_PLANNER: unverified VESK plan receipt');
  const { principal: requester } = await m.addMember('Eve', 'editor');
  await assert.rejects(admission.preview({ ...goal, requester }), { status: 403 });
  await assert.rejects(admission.preview({ ...goal, objective: 'x'.repeat(19) }), { status: 400 });
});

test('two plans at once ask the model one after the other', async (t) => {
  const { admission, goal, a, ...m } = await openPlanning(t);
  let running = 0;
  m.model.answer = async () => {
    running += 1;
    assert.equal(running, 1);
    await setImmediate();
    running -= 1;
    return { answer: JSON.stringify({ steps: [planStep(a)] }) };
  };
  await Promise.all([admission.preview(goal), admission.preview(goal)]);
  assert.equal(m.model.requests.length, 2);
});

test('the best assignments are offered, as many as fit beside the objective', async (t) => {
  const { admission, goal, modelSays, b, ...m } = await openPlanning(t);
  for (let count = 0; count < 10; count += 1) await m.assign(m.employeeId, 'Sweep. '.repeat(20));
  modelSays({ steps: [planStep(b)] });
  async function offered(objective: string) {
    await admission.preview({ ...goal, objective });
    const question = m.model.requests.at(-1)?.question ?? '';
    assert.ok(question.length <= 1800);
    const { options } = JSON.parse(question) as { options: { assignmentId: string }[] };
    assert.equal(options[0]?.assignmentId, b);
    return options.length;
  }
  assert.equal(await offered(OBJECTIVE), 8);
  assert.ok((await offered(OBJECTIVE.padEnd(900, '!'))) < 8);
  await assert.rejects(offered('"'.repeat(900)), { status: 413 });
  await m.write('ai-assignment', { description: 'Змастити осі причепів' }, b);
  assert.equal(await offered('Підготувати причепи до регати'), 8);
});
