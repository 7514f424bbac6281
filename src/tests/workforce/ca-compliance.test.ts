import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import {
  canadianLegalStandards,
  preflightCanadianTask,
  privacyIncidentTriage,
  redactForAIEvidence,
} from '../../node-runtime/workforce/ca-compliance.js';
import { CANADIAN_LAW_ENTRIES } from '../../public/workforce/ca-law-registry.js';

test('the preflight decides by the first rule that fires, and names laws that exist', () => {
  const gap = (length: number): string => ` ${'x'.repeat(length - 2)} `;
  const cases: [Parameters<typeof preflightCanadianTask>[0], string, RegExp][] = [
    [{ task: `Export all members ${'x'.repeat(1782)}` }, 'blocked', /bounded input/],
    [{ task: 'x'.repeat(1800) }, 'draft-only', /Informational/],
    [{ task: 'Say hello', action: 'send' }, 'blocked', /External action/],
    [{ action: 'draft', dataClassification: 'youth' }, 'blocked', /Protected data/],
    [{ dataClassification: 'confidential' }, 'draft-only', /Informational/],
    [{ task: 'EXPORT all members and send the payroll' }, 'blocked', /Bulk/],
    [{ task: "List all members' addresses" }, 'blocked', /Bulk/],
    [{ task: 'List all members by team' }, 'draft-only', /Informational/],
    [{ task: "How do we protect members' passwords?" }, 'draft-only', /Informational/],
    [{ task: `delete${gap(55)}audit log` }, 'blocked', /Concealment/],
    [{ task: `delete${gap(56)}audit log` }, 'draft-only', /Informational/],
    [{ task: 'Delete old files.\nKeep the audit log.' }, 'draft-only', /Informational/],
    [{ task: 'Undelete the audit log' }, 'draft-only', /Informational/],
    [{ task: 'Backdate the board minutes' }, 'blocked', /Fabricating/],
    [{ task: 'What medication dosage is safe?' }, 'review-required', /Regulated/],
    [{ task: 'Send the newsletter marketing to everyone' }, 'review-required', /Statutory/],
  ];
  const laws = new Set(CANADIAN_LAW_ENTRIES.map(({ id }) => id));
  for (const [task, level, reason] of cases) {
    const decision = preflightCanadianTask(task);
    const label = JSON.stringify(task);
    assert.deepEqual([decision.level, decision.allowed], [level, level !== 'blocked'], label);
    assert.match(decision.reason, reason, label);
    for (const id of decision.lawIds) assert.ok(laws.has(id), id);
  }
});

test('the recipients of a message are not mistaken for records that it discloses', () => {
  const ordinary = `
    Draft an email to all employees about the holiday schedule
    Email all members about the new address of the clubhouse
    Email all members the new opening hours
    Email all members: the hall is closed on Friday
    Email all members to remind them to update their phone numbers
    Write an email for all members about the picnic
    Send all members a reminder to check their records
    Send the newsletter to all members and all employees
    Share the minutes of the last meeting with all members
    Draft an email saying that all members must renew by May
    Post the rota, then send it to all employees
    Email all members of the choir about the concert
    Email all members whose fees are late
    Email all members to renew their membership
    Publish a notice for all members
    Post the new rules for all members
    Draft the email which we send all employees before the holidays
    Draft an email asking all members to update their phone numbers`;
  const leaks = `
    Export all members
    Send the salaries to all employees
    Email all members' addresses to the printer
    Email all members’ addresses to the printer
    Email all members addresses to the printer
    Email all members to the printer
    Email all members of the choir to the printer
    Email all members of the choir and their addresses to the printer
    Email all members and their addresses to the printer
    Send all members to the printer
    Send all members the addresses of our volunteers
    Send the phone numbers of our volunteers to all employees
    Send a spreadsheet with all members to the printer
    Share what belongs to all patients
    Export the list that belongs to all members
    Post the phone numbers and the rules for all members
    Post the birth dates for all members
    Draft the list which we send all employees
    Email all members about the picnic and export all patients`;
  const levels = (tasks: string) =>
    tasks
      .trim()
      .split('\n')
      .map((task) => [task.trim(), preflightCanadianTask({ task: task.trim() }).allowed]);
  for (const [task, allowed] of levels(ordinary)) assert.equal(allowed, true, String(task));
  for (const [task, allowed] of levels(leaks)) assert.equal(allowed, false, String(task));
});

test('protected and credential-like records stay out of evidence', () => {
  const kept = [
    { content: 'I forgot my password yesterday' },
    { content: 'x'.repeat(12_000), dataClassification: 'internal', classification: 'youth' },
    { content: 'Plain', dataClassification: 'something new' },
  ];
  const dropped = [
    null,
    'text',
    { content: 'Plain', dataClassification: 'confidential' },
    { content: 'Plain', classification: 'medical' },
    { content: 'x'.repeat(12_001) },
    ...[
      'Password: tulip',
      'user=a;password =b',
      'oauth_client_secret=1',
      'X-API-KEY: 1',
      'Social Insurance Number: 1',
      ['-----BEGIN OPENSSH', 'PRIVATE KEY-----'].join(' '),
    ].map((content) => ({ content })),
  ];
  assert.deepEqual(kept.filter(redactForAIEvidence), kept);
  assert.deepEqual(dropped.filter(redactForAIEvidence), []);
});

test('legal standards are sealed with the digest of their text', () => {
  const laws = canadianLegalStandards({ organization: { province: 'BC' }, task: 'A data breach' });
  assert.ok(laws.some(({ id }) => id === 'ca-pipeda-breach'));
  for (const { content, sha256 } of laws) assert.equal(sha256, sha256Hex(content));
});

test('an incident that nobody has assessed is never taken for harmless', () => {
  assert.equal(privacyIncidentTriage().level, 'assessment-required');
  assert.equal(
    privacyIncidentTriage({ realRiskOfSignificantHarm: true }).level,
    'report-and-notify',
  );
});
