import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  INDUSTRIES,
  INDUSTRY_ROLE_TEMPLATES,
} from '../../public/workforce/industry-role-catalog.js';

const role = (id: string) => {
  const found = INDUSTRY_ROLE_TEMPLATES.find((template) => template.id === id);
  assert.ok(found, id);
  return found;
};

test('the catalog holds every role under its stable id, industry by industry', () => {
  assert.equal(INDUSTRIES.length, 48);
  assert.equal(INDUSTRY_ROLE_TEMPLATES.length, 487);
  assert.equal(INDUSTRY_ROLE_TEMPLATES[0]?.id, 'executive--chief-executive-officer');
  assert.equal(
    INDUSTRY_ROLE_TEMPLATES.at(-1)?.id,
    'human-resources--occupational-learning-manager',
  );
  assert.deepEqual(
    [...new Set(INDUSTRY_ROLE_TEMPLATES.map((template) => template.industryId))],
    INDUSTRIES.map((industry) => industry.id),
  );
  for (const id of [
    'media--editor',
    'retail--e-commerce-manager',
    'banking--anti-money-laundering-analyst',
    'personal-services--funeral-service-administration-support',
  ]) {
    role(id);
  }
});

test('a role is written out from its title and duties', () => {
  const duties = 'annual budgets, cash forecasts, covenant tests and audit files';
  assert.deepEqual(role('executive--chief-financial-officer'), {
    id: 'executive--chief-financial-officer',
    title: 'Chief Financial Officer',
    department: 'Executive Leadership & Governance',
    industryId: 'executive',
    groupId: 'leadership',
    access: ['documents', 'calendar', 'email'],
    instructions: `Act as the Chief Financial Officer AI support specialist within Executive Leadership & Governance. Your specific work is ${duties}. Check source provenance, compare current organization procedures, draft deliverables, identify conflicting data and ask questions about missing evidence. Coordinate reviewed tasks with the organization manager and human colleagues. Do not claim licensed status, perform physical operations, make decisions reserved for qualified humans, or access any connector without a separately approved grant. All regulated, clinical, safety-critical or legally significant decisions require the appropriate qualified human's review and sign-off.`,
    knowledgeScope:
      'Only approved Executive Leadership & Governance organizational procedures, relevant role-specific standards, source-attributed case materials, lawful records and assigned task documents.',
    specialty: duties,
    mission: `Prepare and coordinate ${duties}; check the current organization policy and evidence before drafting outputs`,
    acceptance: `A source-linked and reviewer-approved chief financial officer work package addressing ${duties}, with clearly recorded uncertainties and sign-off requirements`,
    requiresHumanSignoff: true,
  });
});

test('regulated titles ask for a qualified human, whatever the duties say', () => {
  const regulated = INDUSTRY_ROLE_TEMPLATES.filter((template) => template.requiresHumanSignoff);
  assert.equal(regulated.length, 71);
  for (const template of INDUSTRY_ROLE_TEMPLATES) {
    const ending = template.requiresHumanSignoff
      ? "qualified human's review and sign-off."
      : 'without a separately approved grant.';
    assert.ok(template.instructions.endsWith(ending), template.id);
  }
  const cases: [string, boolean][] = [
    ['legal--paralegal-support', true],
    ['education--early-childhood-educator-support', true],
    ['construction--quantity-surveyor', true],
    ['healthcare--healthcare-administrator', true],
    ['software--data-engineer', true],
    ['renewable-energy--renewable-energy-finance-analyst', false],
    ['real-estate--real-estate-appraiser-support', false],
    ['legal--privacy-officer', false],
    // Its duties speak of claims.
    ['automotive--vehicle-warranty-administrator', false],
  ];
  for (const [id, signoff] of cases) assert.equal(role(id).requiresHumanSignoff, signoff, id);
});

test('every duty phrase fits the sentences around it and is the only one of its kind', () => {
  const seen = new Set<string>();
  for (const { id, title, specialty } of INDUSTRY_ROLE_TEMPLATES) {
    assert.match(title, /^[A-Z][A-Za-z -]{4,40}$/, id);
    assert.match(specialty, /^[A-Za-z0-9][A-Za-z0-9 ,&'-]{22,64}[A-Za-z0-9]$/, id);
    // Staffing counts these words too, so a phrase that has one would match nearly every objective
    // better than its neighbours do. All phrases hold "and", which keeps them level.
    assert.doesNotMatch(specialty, /\b(the|are|its|per|any|all|new|each|every)\b/i, id);
    assert.match(specialty, /\band\b/, id);
    assert.ok(!seen.has(specialty), id);
    seen.add(specialty);
  }
  assert.equal(new Set(INDUSTRY_ROLE_TEMPLATES.map(({ title }) => title)).size, 487);
});

test('nobody can change the catalog', () => {
  const [first, second] = INDUSTRY_ROLE_TEMPLATES;
  assert.ok(first && second);
  assert.notEqual(first.access, second.access);
  for (const shared of [
    INDUSTRIES,
    ...INDUSTRIES,
    INDUSTRY_ROLE_TEMPLATES,
    ...INDUSTRY_ROLE_TEMPLATES,
    ...INDUSTRY_ROLE_TEMPLATES.map((template) => template.access),
  ]) {
    assert.ok(Object.isFrozen(shared));
  }
});
