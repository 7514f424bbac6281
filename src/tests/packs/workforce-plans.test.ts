import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import {
  buildKRTAdvancedSourcePlan,
  rolePolicyVolumes,
} from '../../node-runtime/packs/maker/krt-advanced-curriculum.js';
import {
  preflightCanadianTask,
  redactForAIEvidence,
} from '../../node-runtime/workforce/ca-compliance.js';
import {
  PREFERRED_REVIEWERS,
  REVIEWER_PREFERENCES,
} from '../../node-runtime/workforce/training-delegation/reviewer-preferences.js';
import { approvedEvidence } from '../../node-runtime/workforce/vesk-org-worker.js';
import type { Fields } from '../../public/common/fields.js';
import { textOf } from '../../public/common/text.js';
import { standingIn } from '../../public/log/authorship.js';
import { KRT_EMPLOYEE_PLAYBOOKS } from '../../public/packs/maker/krt-employee-playbooks.js';
import { readMakerSettings } from '../../public/packs/maker/krt-workforce-onboarding/settings.js';
import { buildKRTCompanyWorkforcePlan } from '../../public/packs/maker/krt-workforce-onboarding.js';
import {
  countOf,
  type PackWorkspace,
  type PlannedChange,
} from '../../public/packs/pack-planner.js';
import { SPECIALTY_PROTOCOL } from '../../public/packs/soap/fernwick-workforce-onboarding/competencies.js';
import { readSoapClientSettings } from '../../public/packs/soap/fernwick-workforce-onboarding/settings.js';
import {
  buildFernwickPlan,
  fernwickRoles,
} from '../../public/packs/soap/fernwick-workforce-onboarding.js';
import { AI_DIRECTORY } from '../../public/workforce/ai-directory.js';
import { nodesOwn } from '../support/authorship.js';
import { MANUAL_DIGESTS, makerRecords, packWorkspace } from '../support/packs.js';

type Firm = ReturnType<typeof packWorkspace>;

const employee = (patch: Fields, entityId: string = randomUUID()) =>
  ({ entityType: 'ai-employee', entityId, patch }) as const;

const soapPlan = ({ workspace }: { readonly workspace: PackWorkspace }, settings: Fields = {}) =>
  buildFernwickPlan(
    workspace,
    readSoapClientSettings({ ...workspace, manualDigests: MANUAL_DIGESTS, ...settings }),
  );
const makerPlan = ({ workspace }: Firm, settings: Fields = {}) =>
  buildKRTCompanyWorkforcePlan(workspace, readMakerSettings({ ...workspace, ...settings }));

const volumes = (letters = 'ABCDEFGHIJKLMNOPQRST') =>
  Object.fromEntries(
    letters
      .split('')
      .map((letter) => [letter, { letter, title: 'Volume', sha256: sha256Hex(letter) }]),
  );
const policyPlan = ({ workspace }: Firm, evidence: unknown = volumes()) =>
  buildKRTAdvancedSourcePlan(workspace, evidence, undefined, workspace);

const PACKS = [
  { name: 'soap', open: () => packWorkspace('business'), plan: soapPlan, size: 360, taught: [6] },
  {
    name: 'maker',
    open: () => packWorkspace('corporation', makerRecords()),
    plan: makerPlan,
    size: 371,
    taught: [6],
  },
  {
    name: 'policy',
    open: () => packWorkspace('corporation', makerRecords()),
    plan: async (firm: Firm) => policyPlan(firm),
    size: 212,
    // A policy map with many volumes is too long to be evidence; the three lessons always are.
    taught: [3, 4],
  },
];

for (const { name, open, plan, size, taught } of PACKS) {
  test(`the ${name} pack is planned once, teaches only after approval, and passes the guards`, async () => {
    const firm = open();
    const { changes } = await plan(firm);
    assert.equal(changes.length, size);
    firm.apply(...changes);
    assert.deepEqual((await plan(firm)).changes, []);

    const teaching = changes.filter(({ patch }) => patch.content);
    for (const { patch } of teaching) {
      assert.ok(redactForAIEvidence(patch), textOf(patch.title));
      assert.doesNotMatch(JSON.stringify(patch), /\b[A-Z]:\\|\bD:|undefined/);
    }
    for (const { patch } of changes.filter(({ entityType }) => entityType === 'ai-assignment')) {
      const task = textOf(patch.description);
      assert.equal(preflightCanadianTask({ task }).level, 'draft-only', task);
    }
    const evidenceCounts = () =>
      new Set(
        [...new Set(teaching.map(({ patch }) => textOf(patch.employeeId)))].map(
          (id) =>
            approvedEvidence({ orgId: firm.workspace.id, ...nodesOwn(firm.workspace.ops) }, id)
              .length,
        ),
      );
    assert.deepEqual(evidenceCounts(), new Set([0]));
    firm.apply(...teaching.map((change) => ({ ...change, patch: { reviewState: 'approved' } })));
    assert.deepEqual(evidenceCounts(), new Set(taught));

    const { entityType, entityId, patch } = teaching[0] as PlannedChange;
    firm.apply({ entityType, entityId, deleted: true });
    const again = (await plan(firm)).changes;
    assert.deepEqual(
      again.map((change) => change.patch.content),
      [patch.content],
    );
    assert.notEqual(again[0]?.entityId, entityId);
  });
}

test('the soap pack adopts the manager and its own earlier employees, and no other namesake', async () => {
  const firm = packWorkspace('business');
  const scopeOrganizationId = firm.workspace.id;
  const earlier = { fernwickPack: 'fernwick-soap-workforce-20261119-v1', scopeOrganizationId };
  const manager = employee({ name: 'VESK', managementRole: 'universal-ai-manager' });
  const corra = employee({ name: 'corra', templateId: 'document-controller', ...earlier });
  firm.apply(manager, corra);
  const { changes } = await soapPlan(firm);
  assert.equal(countOf(changes, 'ai-employee'), 43);
  for (const { entityId } of [manager, corra]) {
    assert.equal(changes.filter(({ patch }) => patch.employeeId === entityId).length, 7);
  }

  firm.apply(employee({ templateId: 'secretary' }, corra.entityId));
  await assert.rejects(soapPlan(firm), /Existing employee Corra must be reconciled/);
  firm.apply(employee({ name: 'CORRA' }));
  await assert.rejects(soapPlan(firm), /Duplicate organization employee: Corra/);
});

test('an employee of the soap pack who was renamed is not hired again', async () => {
  const firm = packWorkspace('business');
  firm.apply(...(await soapPlan(firm)).changes);
  firm.apply(employee({ name: 'Sara' }, firm.named('Saponia').id));
  assert.deepEqual((await soapPlan(firm)).changes, []);
});

test('the soap pack teaches its own employees, and no later ones that an editor has made', async () => {
  const firm = packWorkspace('business');
  const manager = { name: 'VESK', managementRole: 'universal-ai-manager' };
  const earlier = {
    name: 'Corra',
    templateId: 'document-controller',
    fernwickPack: 'fernwick-soap-workforce-20261119-v1',
    scopeOrganizationId: firm.workspace.id,
  };
  const [own, madeUp] = [1, 2].map(() => [employee(manager), employee(earlier)] as const);
  assert.ok(own && madeUp);
  for (const change of [...own, ...madeUp]) firm.apply(change);
  const standing = standingIn(firm.workspace.ops, (opId) => {
    const place = firm.workspace.ops.findIndex((operation) => operation.opId === opId);
    return { userId: 'member', isInCharge: place < 2, place };
  });
  const { changes } = await soapPlan({ ...firm, workspace: { ...firm.workspace, standing } });
  const taught = [...own, ...madeUp].map(
    ({ entityId }) => changes.filter(({ patch }) => patch.employeeId === entityId).length,
  );
  assert.deepEqual(taught, [7, 7, 0, 0]);
});

test('the soap pack needs the very client and its digests, and says which paths are unset', async () => {
  const firm = packWorkspace('business');
  const notClient = /Only the registered Fernwick/;
  await assert.rejects(soapPlan(firm, { id: randomUUID() }), notClient);
  await assert.rejects(soapPlan(packWorkspace('nonprofit')), notClient);
  await assert.rejects(buildFernwickPlan(firm.workspace, readSoapClientSettings({})), notClient);
  await assert.rejects(soapPlan(firm, { manualDigests: {} }), /missing for 01_USER_MANUAL.md/);

  firm.workspace.name = 'Fern’s';
  for (const [manualsFolder, expected] of [
    ['', '01_USER_MANUAL.md (folder not configured)'],
    ['/srv/manuals', '/srv/manuals/01_USER_MANUAL.md'],
    ['\\\\shop\\manuals\\', '\\\\shop\\manuals\\01_USER_MANUAL.md'],
  ]) {
    assert.equal((await soapPlan(firm, { manualsFolder })).summary[0]?.sourceRef, expected);
  }
});

test("the maker's plans refuse whole for the first thing that is not as expected", async () => {
  const rename = (name: string) => (firm: Firm) =>
    firm.apply(employee({ name }, firm.named('Yara').id));
  const cases: [change: (firm: Firm) => unknown, workforce: RegExp, policy?: RegExp][] = [
    [
      (firm) => Object.assign(firm.workspace, { kind: 'business' }),
      /limited to verified/,
      /isolated/,
    ],
    [(firm) => firm.apply(employee({ name: 'Extra' })), /roster of 53/, /workforce of 53/],
    [rename('Corra'), /names duplicate/, /workforce of 53/],
    [rename('Nobody'), /playbook for Nobody/, /playbook missing: Nobody/],
    [
      (firm) =>
        firm.apply({
          entityType: 'project',
          entityId: firm.workspace.ops[0]?.entityId ?? '',
          deleted: true,
        }),
      /project 'wovent' not registered/,
      /not registered: wovent/,
    ],
    [
      (firm) =>
        firm.apply(employee({ trainingPlan: [{ moduleId: 'workflows' }] }, firm.named('Yara').id)),
      /five-stage curriculum for Yara/,
    ],
  ];
  for (const [change, workforce, policy] of cases) {
    const firm = packWorkspace('corporation', makerRecords());
    change(firm);
    await assert.rejects(makerPlan(firm), workforce);
    if (policy) assert.throws(() => policyPlan(firm), policy);
  }
});

test('a source map stays short enough to be read, however long titles and paths are', async () => {
  const long = 'x'.repeat(900);
  const firm = packWorkspace('corporation', makerRecords({ title: long, sourcePaths: [long] }));
  const { changes } = await makerPlan(firm, { workforceRegister: '/srv/register.md' });
  for (const { patch } of changes.filter(({ entityType }) => entityType === 'ai-knowledge')) {
    assert.ok(textOf(patch.content).length <= 1200);
    assert.match(
      textOf(patch.content),
      /\/srv\/register.md \| KRT software register: not configured/,
    );
  }
});

test('policy volumes follow the role, and each that is needed must have its digest', () => {
  const playbook = { project: '', mandate: '', workflow: '' };
  assert.equal(rolePolicyVolumes('X', playbook).join(''), 'MT');
  assert.equal(rolePolicyVolumes('X', playbook, 'Shipping').join(''), 'MTAH');
  assert.equal(rolePolicyVolumes('X', playbook, 'record code risk tax law').join(''), 'MTFAIQNROD');
  const firm = packWorkspace('corporation', makerRecords());
  assert.throws(() => policyPlan(firm, volumes('ABCDEFGHIJKMNOPQRST')), /not provided/);
  const capitals = { ...volumes(), M: { sha256: 'A'.repeat(64) } };
  assert.throws(() => policyPlan(firm, capitals), /Policy volume M lacks/);
});

test('every name that another table uses is that of an employee', () => {
  const soap = fernwickRoles().map(({ name }) => name);
  const maker = [...KRT_EMPLOYEE_PLAYBOOKS.keys()];
  const directory = AI_DIRECTORY.map(({ name }) => name);
  const { qualityLeads, complianceLeads } = REVIEWER_PREFERENCES;
  const uses: [names: readonly string[], known: readonly string[]][] = [
    [Object.keys(SPECIALTY_PROTOCOL), soap],
    [PREFERRED_REVIEWERS.soapClient, soap],
    [PREFERRED_REVIEWERS.maker, maker],
    [PREFERRED_REVIEWERS.scoutGroup, directory],
    [
      [...qualityLeads, ...complianceLeads],
      [...soap, ...maker, ...directory],
    ],
  ];
  for (const [names, known] of uses) {
    assert.deepEqual(
      names.filter((name) => !known.includes(name)),
      [],
    );
  }
  // Any other name in common would refuse the pack to a client who hired from the directory first.
  assert.deepEqual(
    soap.filter((name) => directory.includes(name)),
    ['VESK', 'Corra'],
  );
});
