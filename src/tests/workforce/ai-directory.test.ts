import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FAMILY_NAMES, FIRST_NAMES } from '../../public/workforce/ai-directory/names.js';
import {
  AI_DIRECTORY,
  createCustomCurriculum,
  createRoleCurriculum,
  DEPARTMENT_GROUPS,
  directoryByGroup,
  directoryPreset,
  trainingProgress,
  validateTrainingSubmission,
} from '../../public/workforce/ai-directory.js';
import { roleTemplate } from '../../public/workforce/ai-role-catalog.js';

test('the directory holds its profiles in the order that records and catalogs rely on', () => {
  assert.equal(AI_DIRECTORY.length, 516);
  const places: [position: number, id: string][] = [
    [0, 'vesk-universal'],
    [1, 'software-engineer'],
    [28, 'research-scientist'],
    [29, 'executive--chief-executive-officer'],
    [515, 'human-resources--occupational-learning-manager'],
  ];
  for (const [position, id] of places) assert.equal(AI_DIRECTORY[position]?.id, id);
  assert.deepEqual(
    DEPARTMENT_GROUPS.map((group) => directoryByGroup(group.id).length),
    [11, 30, 16, 23, 32, 45, 21, 34, 12, 106, 30, 29, 32, 12, 34, 49],
  );
});

test("the employees' names combine each family name with all first names in turn", () => {
  const names: [position: number, firstName: number, familyName: number][] = [
    [29, 0, 0],
    [108, 79, 0],
    [109, 0, 1],
    [515, 6, 6],
  ];
  for (const [position, firstName, familyName] of names) {
    assert.equal(
      AI_DIRECTORY[position]?.name,
      `${FIRST_NAMES[firstName]} ${FAMILY_NAMES[familyName]}`,
    );
  }
  // Pages find these two employees by their names.
  assert.equal(directoryPreset('software-engineer')?.name, 'Orvan');
  assert.equal(directoryPreset('document-controller')?.name, 'Corra');
});

test('look-ups know exactly their own ids', () => {
  assert.equal(roleTemplate('universal-ai-manager')?.department, 'Organization-wide');
  for (const id of ['vesk-universal', 'Software-Engineer', 'constructor', '']) {
    assert.equal(roleTemplate(id), undefined);
  }
  for (const id of ['universal-ai-manager', 'constructor', '']) {
    assert.equal(directoryPreset(id), undefined);
    assert.throws(() => createRoleCurriculum(id), { message: 'Unknown professional role' });
  }
});

test('group, industry and search text filter together', () => {
  const counts: [filter: Parameters<typeof directoryByGroup>, count: number][] = [
    [[], 516],
    [['all', '', 'cross-industry'], 29],
    [['all', '', 'no-such-industry'], 29],
    [['all', '  ', 'healthcare'], 45],
    [['care', '', 'healthcare'], 16],
    [['leadership', '', 'scouts-youth'], 1],
    [['no-such-group'], 0],
    [['all', ' VESK universal '], 1],
    [['all', 'Cross-Industry'], 29],
    // The deliverables are not searched.
    [['all', 'scope-limited organizational briefing'], 0],
  ];
  for (const [filter, count] of counts) {
    assert.equal(directoryByGroup(...filter).length, count, JSON.stringify(filter));
  }
});

test('a role curriculum teaches the charter, the mission and the sources of the role', () => {
  const template = directoryPreset('vesk-universal')?.template;
  const modules = createRoleCurriculum('vesk-universal');
  const proof = 'A scope-limited organizational briefing with verified task handoffs';
  assert.deepEqual(
    modules.map((module) => module.objective),
    [
      template?.instructions,
      `Manage human/AI collaboration, learn approved organization knowledge and route delegated work; expected proof: ${proof}`,
      `Read approved organization knowledge only: ${template?.knowledgeScope}`,
      'Prepare an explicit role-scoped task, assign an authorized reviewer, report evidence and blockers, and hand off a minimal-privilege result',
      proof,
    ],
  );
  assert.deepEqual(modules[4], {
    moduleId: 'assessment',
    sequence: 5,
    title: 'Practical skill assessment',
    objective: proof,
    evidenceRequired: 'independent-reviewed-task-receipt',
    state: 'not-started',
  });
  // Records keep and change their own copy.
  assert.notEqual(createRoleCurriculum('vesk-universal')[0], modules[0]);
});

const objectives = (...texts: unknown[]) =>
  createCustomCurriculum(...texts).map((module) => module.objective);

test('a custom curriculum is built from what was typed, within its limits', () => {
  assert.deepEqual(objectives(), [
    'Define competent Custom specialist practice, operating constraints and expected deliverables: ',
    'Provide organization-specific processes and verified examples for Custom specialist',
    'Learn approved organization facts and source boundaries: Approved organizational sources',
    'Demonstrate task coordination and human-reviewed work handoffs',
    'Complete an independent evaluated Custom specialist assignment with source and execution evidence',
  ]);
  const [first, second] = objectives('r'.repeat(200), 'i'.repeat(2000));
  assert.equal(first?.length, 1800);
  assert.ok(second?.endsWith(` for ${'r'.repeat(120)}`));
});

const record = (moduleId: string, reviewState = 'approved', employeeId = 'e1') => ({
  values: { moduleId, reviewState, employeeId },
});

test('progress counts the planned modules with approved teaching of this employee', () => {
  const trainingPlan = createRoleCurriculum('accountant');
  const approved = trainingPlan.map((module) => record(module.moduleId));
  const summary = (plan: unknown, records?: typeof approved) => {
    const progress = trainingProgress({ id: 'e1', trainingPlan: plan }, records);
    assert.equal(progress.modelCompetenceVerified, false);
    return [progress.approvedModules, progress.totalModules, progress.status];
  };
  assert.deepEqual(summary(undefined, approved), [0, 0, 'not-initialized']);
  assert.deepEqual(summary(trainingPlan), [0, 5, 'curriculum-in-progress']);
  assert.deepEqual(
    summary(trainingPlan, [
      ...approved.slice(0, 3),
      record('workflows'),
      record('assessment', 'rejected'),
      record('assessment', 'approved', 'e2'),
      record('outside-the-plan'),
    ]),
    [3, 5, 'curriculum-in-progress'],
  );
  assert.deepEqual(summary(trainingPlan, approved), [5, 5, 'curriculum-evidence-reviewed']);
});

test('a training submission is trimmed and checked; the first broken rule is reported', () => {
  const valid = { title: ' Month-end ', content: ` ${'c'.repeat(12)} `, moduleId: 'workflows' };
  assert.deepEqual(validateTrainingSubmission(valid), {
    title: 'Month-end',
    kind: 'lesson',
    content: 'c'.repeat(12),
    sourceRef: '',
    moduleId: 'workflows',
    reviewState: 'pending',
    provenance: 'human-submitted',
    modelWeightsUpdated: false,
  });
  validateTrainingSubmission({
    ...valid,
    title: 't'.repeat(160),
    content: 'c'.repeat(12_000),
    sourceRef: 's'.repeat(1200),
  });
  // Each step breaks one more rule, from the last one checked to the first.
  const steps: [change: object, message: string][] = [
    [{ moduleId: 'Workflows' }, 'Select an existing training module'],
    [{ sourceRef: 's'.repeat(1201) }, 'Training source reference is too long'],
    [{ content: ` ${'c'.repeat(11)} ` }, 'Provide 12-12,000 characters of training guidance'],
    [{ kind: '' }, 'Invalid training material type'],
    [{ title: 't'.repeat(161) }, 'Provide a training title (maximum 160 characters)'],
  ];
  let input: object = valid;
  for (const [change, message] of steps) {
    input = Object.assign({}, input, change);
    assert.throws(() => validateTrainingSubmission(input), { message });
  }
});
