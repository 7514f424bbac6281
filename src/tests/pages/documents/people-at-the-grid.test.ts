// Three people write into one cash book, each at their own page and at a person's speed. They look at the screen before they press
// a cell, and mean what they have read there by then.

import assert from 'node:assert/strict';
import { randomBytes, randomInt } from 'node:crypto';
import { type TestContext, test } from 'node:test';
import { textOf } from '../../../public/common/text.js';
import { cellChange } from '../../../public/documents/sheets/sheet-rows.js';
import { ROWS } from '../../../public/documents/sheets/spreadsheet-engine.js';
import type { OperationEnvelope } from '../../../public/log/crypto.js';
import { withRelayNode } from '../../support/relay-node.js';
import { makeDevice, type Window } from '../support/page-device.js';
import { handsOn, installBrowser, onPage, pageOnTurn } from '../support/page-document.js';
import { type Below, numbersFrom, takeChance } from '../support/random-club.js';
import { openSheetPage, type SheetPage } from '../support/sheet-page.js';
import { rowsIn, SHEET, write } from '../support/sheet-rows.js';
import { type SimulatedTime, simulateTime } from '../support/simulated-time.js';

/** Set this to the seed of a session that has failed, to see it again. */
const SEED = Number(process.env.WOVENT_TEST_SEED) || 0;
const SESSIONS = Number(process.env.WOVENT_TEST_SESSIONS) || (SEED > 0 ? 1 : 2);
const FIRST = SEED || randomInt(1_000_000);

const PEOPLE = ['anna', 'ben', 'carla'] as const;
const HEADINGS = { A: 'Date', B: 'Item', C: 'In', D: 'Out' };
const COLUMNS = Object.keys(HEADINGS);
const LINES = Array.from({ length: ROWS }, (_, at) => at + 1);
/** In the usual test run, everybody stops after the first minute. */
const SESSION_MS = SEED > 0 || process.env.WOVENT_TEST_SESSIONS ? 180_000 : 60_000;
/** How long it takes until everybody has everything, also when a request is slow. */
const REST_MS = 40_000;
const SYNC_MS = 9000;
/** Below this one, nobody begins a row any more, since the sheet would soon be full. */
const LAST_LINE = 90;

/** What somebody has entered, by column. */
type Row = Record<string, string>;

const columnsOf = (row: Row): readonly string[] => COLUMNS.filter((column) => row[column]);
const textOfRow = (row: Row): string =>
  columnsOf(row)
    .map((column) => `${column}:${row[column]}`)
    .join(' ');

/** Works at a page until the time is up, and completes with what they have entered. */
async function workAt(
  { cell, document }: SheetPage,
  name: string,
  { now, wait }: SimulatedTime,
  below: Below,
): Promise<readonly Row[]> {
  const ledger: Row[] = [];
  // One of them has a phone.
  const isOnPhone = name === 'c';
  const hands = handsOn(document, wait, isOnPhone);
  let count = 0;

  const aim = (): Promise<void> => wait(300 + below(500));
  const press = (address: string): Promise<void> =>
    hands.press(cell(address), below(5) === 0 ? below(300) : 0);
  const addressNow = (): string => document.activeElement.attributes.get('aria-label') ?? '';
  const lineNow = (): number => Number(addressNow().slice(1));
  const isEmpty = (line: number): boolean =>
    COLUMNS.every((column) => cell(column + line).value === '');
  function nextLine(): number {
    let line = ROWS;
    while (isEmpty(line - 1)) line -= 1;
    return line;
  }

  function textFor(column: string): string {
    count += 1;
    if (column === 'A') return `May ${count}`;
    return column === 'B' ? `${name}${count}` : `${count}.50`;
  }
  function newRow(): Row {
    const date = below(3) > 0 && { A: 'May 1' };
    const amount = below(2) > 0 ? 'C' : 'D';
    return { ...date, B: textFor('B'), [amount]: textFor(amount) };
  }

  async function type(text: string): Promise<void> {
    for (const letter of text) {
      await wait(120 + below(250));
      if (below(25) === 0) {
        await hands.key('x');
        await wait(250 + below(200));
        await hands.key('Backspace');
        await wait(100);
      }
      await hands.key(letter);
    }
    await wait(120 + below(250));
  }

  /** Types a row from its first cell on. */
  async function typeRow(row: Row): Promise<void> {
    ledger.push(row);
    const columns = columnsOf(row);
    for (const [at, column] of columns.entries()) {
      await type(row[column] ?? '');
      // Some press the next cell, as one does on a phone.
      const pressed = columns[at + 1];
      if (pressed && (isOnPhone || below(4) === 0)) {
        const line = lineNow();
        await aim();
        await press(pressed + line);
        await wait(below(300));
        continue;
      }
      const next = COLUMNS.indexOf(columns[at + 1] ?? column);
      for (let from = COLUMNS.indexOf(column); from < next; from += 1) {
        await hands.key('Tab');
        await wait(100);
      }
    }
    const line = lineNow();
    // Some leave a row by a press elsewhere.
    if (below(4) === 0) return;
    await hands.key('Enter');
    // They know where they have typed it, and need not look for it.
    await aim();
    if (below(8) === 0) await correct(row, line);
  }

  async function addRow(row = newRow()): Promise<void> {
    const [first = ''] = columnsOf(row);
    const line = nextLine();
    await aim();
    await press(first + line);
    await wait(below(300));
    await typeRow(row);
  }

  /** Goes on with the keyboard alone where Enter has led, unless somebody has written there. */
  async function goOn(): Promise<void> {
    const row = newRow();
    const [first = ''] = columnsOf(row);
    const column = addressNow().charAt(0);
    if (lineNow() < nextLine() || column < first) return addRow(row);
    for (let at = COLUMNS.indexOf(column); at > COLUMNS.indexOf(first); at -= 1) {
      await wait(80 + below(50));
      await hands.key('ArrowLeft');
    }
    await typeRow(row);
  }

  async function pasteRows(): Promise<void> {
    const rows = Array.from({ length: 2 + below(2) }, newRow);
    const line = nextLine();
    await aim();
    await press(`A${line}`);
    // Whoever pastes several lines sees whether there is room for them.
    if (lineNow() < nextLine()) return;
    await wait(100 + below(400));
    const lines = rows.map((row) => COLUMNS.map((column) => row[column] ?? '').join('\t'));
    hands.paste(lines.join('\n'));
    if (below(4) === 0) await takeBack();
    else ledger.push(...rows);
  }

  async function takeBack(): Promise<void> {
    await aim();
    await hands.key('z', true);
  }

  async function correct(row: Row, line: number): Promise<void> {
    const column = columnsOf(row)[below(columnsOf(row).length)] ?? '';
    const before = row[column] ?? '';
    await press(column + line);
    await wait(below(300));
    // The second press of a cell only puts the caret there, which they see.
    const { activeElement: field } = document;
    if (field.value === before && field.hasCaret) field.select();
    const text = textFor(column);
    await type(text);
    await hands.key('Enter');
    if (below(3) === 0) await takeBack();
    else row[column] = text;
  }

  async function correctAny(): Promise<void> {
    // They may still be in their last row.
    const row = ledger[below(ledger.length - 1)];
    const line = 1 + LINES.findIndex((line) => cell(`B${line}`).value === row?.B);
    // Whoever looks for a text and reads it needs longer than for an empty line, and sees when it moves on meanwhile.
    await wait(1000 + below(1000));
    if (cell(`B${line || 1}`).value !== row?.B) return;
    await aim();
    if (row && line > 0) await correct(row, line);
  }

  const actions = [addRow, addRow, addRow, goOn, goOn, goOn, pasteRows, correctAny, correctAny];
  while (now() < SESSION_MS) {
    const action = nextLine() > LAST_LINE ? correctAny : actions[below(actions.length)];
    await action?.();
    await wait(below(below(3) > 0 ? 800 : 7000));
  }
  await hands.key('Enter');
  return ledger;
}

/** A request of a page takes a while each way, and sometimes long. The others soon hear of what it has brought. */
function connect(t: TestContext, people: readonly Person[], time: SimulatedTime, below: Below) {
  const { fetch } = globalThis;
  const travel = (): Promise<void> => time.wait(10 + below(below(10) === 0 ? 1500 : 100));

  function tell({ window, page }: Person, messages: readonly OperationEnvelope[]): void {
    onPage(page.document, () => {
      // The devices' direct line is faster, and may lose something.
      if (below(3) > 0)
        void time.wait(20 + below(100)).then(() => window.channels.transfer(messages));
      void time.wait(20 + below(200)).then(() => window.channels.change());
    });
  }

  t.mock.method(globalThis, 'fetch', async (...call: Parameters<typeof fetch>) => {
    const sender = pageOnTurn();
    await travel();
    const { status, text } = await time.during(async () => {
      const answer = await fetch(...call);
      return { status: answer.status, text: await answer.text() };
    });
    if (call[1]?.method === 'POST' && status === 200) {
      const { messages } = JSON.parse(textOf(call[1].body));
      for (const person of people) if (person.page.document !== sender) tell(person, messages);
    }
    await travel();
    return new Response(text, { status, headers: { 'content-type': 'application/json' } });
  });
}

interface Person {
  readonly name: string;
  readonly window: Window;
  readonly page: SheetPage;
}

/** Everybody has the same cash book on the screen, in which nobody has written yet. */
async function withPeople(
  t: TestContext,
  work: (people: readonly Person[], time: SimulatedTime) => Promise<void>,
): Promise<void> {
  const time = simulateTime(t);
  const key = randomBytes(32);
  await withRelayNode(
    () => key,
    async (node) => {
      const places = PEOPLE.map((member, at) => {
        node.members.set(member, 'editor');
        const userId = `0${at}0a0a0a-1111-4111-8111-111111111111`;
        const membership = { secret: key.toString('base64url'), member, userId };
        return { membership, window: makeDevice().open(node.address, membership) };
      });
      const sheet = { entityType: 'sheet', entityId: SHEET, patch: { title: 'Cash' } } as const;
      const headings = Object.entries(HEADINGS);
      const [first] = places;
      await first?.window.store.append(first.window.workspace(), [
        sheet,
        ...headings.map(([column, text]) => cellChange(SHEET, `${column}1`, text)),
      ]);
      for (const { window } of places) await window.sync.catchUp();
      const people = places.map(({ membership, window }): Person => {
        return { name: membership.member, window, page: openSheetPage(window, membership) };
      });
      await work(people, time);
    },
  );
}

async function session(t: TestContext, seed: number): Promise<void> {
  takeChance(t, numbersFrom(seed + 1));
  await withPeople(t, async (people, time) => {
    connect(t, people, time, numbersFrom(seed));
    const work = people.map(({ name, window, page }, at) =>
      onPage(page.document, async () => {
        const working = workAt(page, name.charAt(0), time, numbersFrom(seed * 3 + at));
        while (time.now() < SESSION_MS + REST_MS) {
          await time.wait(SYNC_MS);
          void window.sync.syncNow();
        }
        return working;
      }),
    );
    await time.run();
    const entered = (await Promise.all(work)).flat().map(textOfRow);
    for (const { window } of people) {
      const { 1: _, ...rows } = rowsIn(window);
      const shown = Object.values(rows);
      const missing = entered.filter((row) => !shown.includes(row)).sort();
      assert.deepEqual(shown.filter((row) => !entered.includes(row)).sort(), missing);
      assert.equal(shown.length, entered.length);
      assert.deepEqual(window.conflicts(), []);
    }
  });
}

installBrowser();

test('what people enter at the same time is there once and whole', async (t) => {
  for (let seed = FIRST; seed < FIRST + SESSIONS; seed += 1)
    await t.test(`seed ${seed}`, (each) => session(each, seed));
});

async function pressPastedRow(t: TestContext, pasted: string, expected: string): Promise<void> {
  await withPeople(t, async (people, time) => {
    const [anna, ben] = people;
    assert(anna && ben);
    await onPage(ben.page.document, () => write(ben.window, { A2: 'Keys' }));
    await onPage(ben.page.document, ben.window.sync.catchUp);
    connect(t, people, time, () => 0);
    const { cell, document } = anna.page;
    const hands = handsOn(document, time.wait);
    const working = onPage(document, async () => {
      await hands.press(cell('A2'));
      hands.paste(pasted);
      await time.wait(500);
      assert.equal(cell('A2').value, 'Keys');
      await hands.press(cell('A3'));
      for (const key of ['T', 'e', 'a', 'Enter']) await hands.key(key);
    });
    await time.run();
    await working;
    const { 1: _, ...rows } = rowsIn(anna.window);
    assert.deepEqual(Object.values(rows), ['A:Keys', expected, 'A:Tea']);
  });
}

test('whoever presses the line to which what they have pasted has just moved begins the next row', async (t) => {
  const rows = { 'Rope\t3.10': 'A:Rope B:3.10', '\tRope': 'B:Rope' };
  for (const [pasted, expected] of Object.entries(rows))
    await t.test(expected, (each) => pressPastedRow(each, pasted, expected));
});
