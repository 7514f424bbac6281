import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { INSTALLATION_ROOT } from '../../node-runtime/common/installation.js';
import { parseOccupationalCatalog } from '../../node-runtime/workforce/occupational-standards/catalog.js';
import {
  loadOccupationalCatalog,
  professionalStandards,
  selectRelevantDuties,
} from '../../node-runtime/workforce/occupational-standards.js';
import { directoryPreset } from '../../public/workforce/ai-directory.js';
import { RELATED_OCCUPATIONS } from '../../tools/occupational-catalog/related-occupations.js';
import { buildOccupationalCatalog } from '../../tools/occupational-catalog.js';

const table = (...rows: string[]): string => `${rows.join('\r\n').replaceAll('|', '\t')}\r\n`;

const TABLES = {
  'Read Me.txt': 'O*NET 99.1 Database\r\n',
  'Occupation Data.txt': table(
    'O*NET-SOC Code|Title|Description',
    '00-0001.00|Civil Engineers|Build "made-up" bridges.',
    '00-0002.00|Toy Makers|Make toys.',
    '00-0003.00|Construction Cost Workers|Count bricks.',
    '43-6014.00|Office Helpers|Help out.',
  ),
  'Task Statements.txt': table(
    'O*NET-SOC Code|Task ID|Task',
    ...['Draw spans.', 'Test soil.', 'Meet mayors.', 'Keep the budget.'].map(
      (task) => `00-0001.00|1|${task}`,
    ),
  ),
  'Alternate Titles.txt': table(
    'O*NET-SOC Code|Alternate Title',
    '00-0002.00|Civil Engineer',
    '00-0002.00|Estimator',
    '00-0003.00|Estimator',
    '00-0002.00|Toy Accountant',
  ),
  'Knowledge.txt': table(
    'O*NET-SOC Code|Element Name|Scale ID|Data Value',
    '00-0001.00|Rivers|IM|2.5',
    '00-0001.00|Music|LV|7',
    '00-0001.00|Steel|IM|4.5',
  ),
  'noc_2021_version_1.0_-_elements.csv': [
    '\ufeffLevel,Code - NOC 2021 V1.0,Class title,Element Type Label English,Element Description English',
    '4,0000,Engineers,All examples,accountant',
    '5,1,Road planners,All examples,civil engineer',
    '5,1,Road planners,Main duties,This group performs the following duties:',
    '5,1,Road planners,Main duties,"Plan roads, and ferries"',
    '5,1,Road planners,Employment requirements,A degree',
  ].join('\r\n'),
};

function build(t: TestContext, files: Readonly<Record<string, string>>): string {
  const folder = mkdtempSync(join(tmpdir(), 'wovent-tables-'));
  t.after(() => rmSync(folder, { recursive: true }));
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
  return JSON.stringify(buildOccupationalCatalog(folder));
}

test('the build gives node and pages the same catalog', () => {
  const ofPages = readFileSync(join(INSTALLATION_ROOT, 'public', 'role-knowledge-v1.json'));
  assert.equal(loadOccupationalCatalog().integritySha256, sha256Hex(ofPages));
});

test('without tables every role rests on its charter, and scouting roles on their guides', (t) => {
  const catalog = parseOccupationalCatalog(build(t, {}));
  const idsOf = (roleId: unknown) => professionalStandards(roleId, '', catalog).map(({ id }) => id);
  assert.deepEqual(catalog.source, { onet: null, noc: null, fileSha256: {} });
  assert.equal(catalog.summary.unverified, catalog.roles.length);
  assert.deepEqual(idsOf('civil-engineer'), ['wovent-role:civil-engineer']);
  assert.deepEqual(idsOf('scouts-youth--youth-safety-officer').slice(1), [
    'policy:scouts-two-adult-supervision',
    'policy:scouts-code-of-conduct',
  ]);
  assert.deepEqual(idsOf('scouts-youth--cub-program-planner').slice(1), [
    'policy:scouts-youth-program',
    'policy:scouts-program-standards',
  ]);
  for (const roleId of ['vesk-universal', 'custom', 'constructor', 7]) {
    assert.deepEqual(idsOf(roleId), []);
  }
});

test('tables are quoted under the release that was read, by equal title or picked code', (t) => {
  const text = build(t, TABLES);
  assert.equal(build(t, TABLES), text);
  const catalog = parseOccupationalCatalog(text);
  assert.equal(catalog.source.fileSha256['Knowledge.txt'], sha256Hex(TABLES['Knowledge.txt']));

  const standards = professionalStandards('civil-engineer', 'Our budget', catalog);
  assert.deepEqual(
    standards.slice(1).map(({ id, content }) => [id, content]),
    [
      [
        'onet:00-0001.00',
        'O*NET 99.1 Civil Engineers (00-0001.00), matching: title-match. Build "made-up" bridges.. Occupation tasks: 1) Draw spans.; 2) Test soil.; 3) Keep the budget.. Core knowledge: Steel, Rivers.',
      ],
      [
        'noc:00001',
        'Canada NOC 2021 v1.0 Road planners (00001), matching: title-match. Main duties: Plan roads, and ferries.',
      ],
    ],
  );
  for (const { content, sha256 } of standards) assert.equal(sha256, sha256Hex(content));

  const matchOf = (roleId: string) => {
    const role = catalog.byId.get(roleId);
    return [role?.onet?.code, role?.sourceMatchStatus];
  };
  assert.deepEqual(matchOf('construction--estimator'), ['00-0003.00', 'title-matched']);
  assert.deepEqual(matchOf('secretary'), ['43-6014.00', 'related-needs-human-mapping-review']);
  assert.deepEqual(matchOf('accountant'), [undefined, 'unverified-needs-expert-review']);

  const unstated = parseOccupationalCatalog(build(t, { ...TABLES, 'Read Me.txt': '' }));
  assert.equal(unstated.source.onet?.label, 'O*NET (release not stated)');
  assert.throws(() => build(t, { ...TABLES, 'Task Statements.txt': 'Code\tTask' }), /no column/);
});

test('tables change nothing that a review is bound to', (t) => {
  const ownWords = (files: Readonly<Record<string, string>>) =>
    parseOccupationalCatalog(build(t, files)).roles.map(
      ({ onet: _onet, noc: _noc, sourceMatchStatus: _status, ...own }) => own,
    );
  assert.deepEqual(ownWords(TABLES), ownWords({}));
});

test('every picked code belongs to a role of the directory', () => {
  assert.deepEqual(
    Object.keys(RELATED_OCCUPATIONS).filter((id) => !directoryPreset(id)),
    [],
  );
});

test("a catalog that does not list exactly the directory's roles is refused", () => {
  const { roles, schema, generatedAt, source, summary } = loadOccupationalCatalog();
  const [first, ...others] = roles;
  for (const changed of [others, [...roles, { ...first, roleId: 'x' }], [others[0], ...others]]) {
    const text = JSON.stringify({ schema, generatedAt, source, summary, roles: changed });
    assert.throws(() => parseOccupationalCatalog(text), /must match the current Wovent directory/);
  }
});

test('duties are ranked by telling words alone', () => {
  const duties = ['Review the plan and the work', 'Fix the pump', 'Track a budget'];
  assert.deepEqual(selectRelevantDuties(duties, 'Plan the budget review', 1), ['Track a budget']);

  const clerks = ['Greet all who call for you', 'File tax returns', 'Apply the law', 'Check pay'];
  for (const [question, chosen] of [
    ['Is the tax due, and for how long?', 'File tax returns'],
    ['Did the law change for us?', 'Apply the law'],
    ['When can you pay all of them?', 'Check pay'],
  ] as const) {
    assert.deepEqual(selectRelevantDuties(clerks, question, 1), [chosen]);
  }
});
