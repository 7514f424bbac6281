// The formulas that the calculator understands, evaluated while they are read. Stored audits hold
// the failures' messages, and which failure of a formula is met first depends on this order.

import { type Refusal, refusalsOf } from '../../../common/refusal.js';

const NUMBER = /^[+-]?(?:\d{1,11}(?:\.\d{1,6})?|\.\d{1,6})$/;
const ADDRESS = /^[A-Z]{1,3}[1-9]\d{0,3}$/;
/** White space, a number, an address, a word or a sign; the first of them that fits is taken. */
const TOKEN = /\s+|\d+(?:\.\d+)?|\.\d+|[A-Z]{1,3}[1-9]\d{0,3}|[A-Z]{2,8}|[()+*/,:-]/y;

const MAX_STEPS = 180;
const MAX_RANGE_CELLS = 64;
const MAX_INPUTS = 64;
const MAX_VALUE = 1e12;
const LAST_COLUMN = 702;

export const refuse = refusalsOf('TELK_SHEET_AUDIT');

export const failure = (message: string): Refusal => refuse(422, message);

export const isAddress = (text: string): boolean => ADDRESS.test(text);

/** An address's column and row, both from 1; refused beyond column ZZ. */
export function readAddress(address: string): { readonly column: number; readonly row: number } {
  const letters = address.replace(/\d+$/, '');
  let column = 0;
  for (const letter of letters) column = column * 26 + letter.charCodeAt(0) - 64;
  if (column > LAST_COLUMN) throw failure('cell range exceeds bounded sheet');
  return { column, row: Number(address.slice(letters.length)) };
}

function columnName(column: number): string {
  const last = String.fromCharCode(65 + ((column - 1) % 26));
  return column > 26 ? columnName(Math.floor((column - 1) / 26)) + last : last;
}

function bounded(value: number): number {
  if (Math.abs(value) <= MAX_VALUE) return value;
  throw failure('non-finite or out-of-range spreadsheet result');
}

function lex(formula: string): string[] {
  const text = formula.trim();
  const tokens: string[] = [];
  for (let position = 0, steps = 1; position < text.length; steps += 1) {
    if (steps > MAX_STEPS) throw failure('formula too complex for bounded inspection');
    TOKEN.lastIndex = position;
    const token = TOKEN.exec(text)?.[0];
    if (token === undefined) throw failure('unsupported spreadsheet expression syntax');
    if (token.trim() !== '') tokens.push(token);
    position += token.length;
  }
  return tokens;
}

function divide(dividend: number, divisor: number): number {
  if (divisor === 0) throw failure('division by zero');
  return dividend / divisor;
}

interface Operator {
  readonly rank: number;
  readonly apply: (left: number, right: number) => number;
}

const OPERATORS: ReadonlyMap<string, Operator> = new Map([
  ['+', { rank: 1, apply: (left, right) => left + right }],
  ['-', { rank: 1, apply: (left, right) => left - right }],
  ['*', { rank: 2, apply: (left, right) => left * right }],
  ['/', { rank: 2, apply: divide }],
]);

const total = (inputs: readonly number[]): number => inputs.reduce((sum, input) => sum + input, 0);

const FUNCTIONS: ReadonlyMap<string, (inputs: readonly number[]) => number> = new Map([
  ['SUM', (inputs) => bounded(total(inputs))],
  ['AVERAGE', (inputs) => bounded(total(inputs) / inputs.length)],
  ['MIN', (inputs) => Math.min(...inputs)],
  ['MAX', (inputs) => Math.max(...inputs)],
]);

function evaluate(formula: string, cellValue: (address: string) => number): number {
  const tokens = lex(formula);
  let next = 0;

  const skip = (token: string): boolean => {
    const found = tokens[next] === token;
    if (found) next += 1;
    return found;
  };
  const expect = (token: string): void => {
    if (!skip(token)) throw failure(`expected ${token} in formula`);
  };

  /** Applies to a value the operators after it that bind at least as tightly as asked. */
  function operations(first: number, rank: number): number {
    let value = first;
    for (;;) {
      const operator = OPERATORS.get(tokens[next] ?? '');
      if (!operator || operator.rank < rank) return value;
      next += 1;
      value = bounded(operator.apply(value, operations(factor(), operator.rank + 1)));
    }
  }

  const expression = (): number => operations(factor(), 1);

  /**
   * Reads on after a "(". Those that follow at once are counted, not nested: each cell of a chain
   * may hold almost two hundred, which together would exhaust the stack.
   */
  function group(): number {
    let open = 1;
    while (skip('(')) open += 1;
    let value = factor();
    for (; open > 0; open -= 1) {
      value = operations(value, 1);
      expect(')');
    }
    return value;
  }

  function factor(): number {
    const token = tokens[next];
    next += 1;
    if (token === undefined) throw failure('incomplete expression');
    if (token === '+') return factor();
    if (token === '-') return -factor();
    if (token === '(') return group();
    if (NUMBER.test(token)) return Number(token);
    if (isAddress(token)) return cellValue(token);
    if (/^[A-Z]/.test(token)) return call(token);
    throw failure(`unsupported formula token ${token}`);
  }

  function call(name: string): number {
    const compute = FUNCTIONS.get(name);
    if (!compute) throw failure(`unsupported formula function ${name}`);
    expect('(');
    const inputs: number[] = [];
    const add = (value: number): void => {
      if (inputs.length === MAX_INPUTS) throw failure(`formula exceeds ${MAX_INPUTS} inputs`);
      inputs.push(value);
    };
    while (tokens[next] !== ')') {
      if (isAddress(tokens[next] ?? '') && tokens[next + 1] === ':') {
        for (const address of range()) add(cellValue(address));
      } else {
        add(expression());
      }
      if (!skip(',')) break;
    }
    expect(')');
    if (inputs.length === 0) throw failure('formula function requires cells');
    return compute(inputs);
  }

  /** The addresses of a range, row by row. */
  function range(): string[] {
    const [first = '', , last = ''] = tokens.slice(next, next + 3);
    next += 3;
    if (!isAddress(last)) throw failure(`unsupported cell address: ${last}`);
    const from = readAddress(first);
    const to = readAddress(last);
    const columns = to.column - from.column + 1;
    const rows = to.row - from.row + 1;
    if (columns < 1 || rows < 1 || columns * rows > MAX_RANGE_CELLS) {
      throw failure('unsupported or reversed formula range');
    }
    return Array.from(
      { length: columns * rows },
      (_, index) =>
        columnName(from.column + (index % columns)) + (from.row + Math.floor(index / columns)),
    );
  }

  const value = expression();
  if (next < tokens.length) throw failure('formula has unexpected trailing tokens');
  return value;
}

/** Gives the value of a sheet's cells by address. Each is computed once; a failure is not kept. */
export function cellReader(cells: ReadonlyMap<string, string>): (address: string) => number {
  const values = new Map<string, number>();
  const inProgress = new Set<string>();

  function compute(address: string, text: string): number {
    if (text.startsWith('=')) return evaluate(text.slice(1), cellValue);
    if (NUMBER.test(text)) return Number(text);
    throw failure(`non-numeric referenced cell ${address}`);
  }

  function cellValue(address: string): number {
    const text = cells.get(address);
    if (text === undefined) throw failure(`missing reference ${address}`);
    const known = values.get(address);
    if (known !== undefined) return known;
    if (inProgress.has(address)) throw failure(`cyclic cell formula reference ${address}`);
    inProgress.add(address);
    try {
      const value = bounded(compute(address, text));
      values.set(address, value);
      return value;
    } finally {
      inProgress.delete(address);
    }
  }

  return cellValue;
}
