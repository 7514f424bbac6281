import { failure } from './failure.js';
import { makeSyntaxTree, type SyntaxNode, tokens } from './syntax-tree.js';

const LAST_COLUMN = 702;
const LARGEST_VALUE = 1e12;
const MAX_RANGE_CELLS = 64;
const MAX_INPUTS = 64;
const ADDRESS = /^([A-Z]{1,3})([1-9]\d{0,3})$/;
const PLAIN_NUMBER = /^[+-]?(?:\d{1,11}(?:\.\d{1,6})?|\.\d{1,6})$/;

type Call = Extract<SyntaxNode, { kind: 'call' }>;
type Operation = Extract<SyntaxNode, { kind: 'operation' }>;

const ARITHMETIC = {
  '+': (left: number, right: number) => left + right,
  '-': (left: number, right: number) => left - right,
  '*': (left: number, right: number) => left * right,
  '/': (left: number, right: number) => left / right,
};

export const isWithinBound = (value: number): boolean => Math.abs(value) <= LARGEST_VALUE;

function bounded(value: number, what = 'numeric result'): number {
  if (!isWithinBound(value)) throw failure(`out-of-bounds ${what}`);
  return value;
}

export const isAddress = (text: string): boolean => ADDRESS.test(text);

/** The column, counted from 1, and row of an address. */
export function readAddress(address: string): { column: number; row: number } {
  const [, letters = '', digits = ''] = ADDRESS.exec(address) ?? [];
  let column = 0;
  for (const letter of letters) column = column * 26 + letter.charCodeAt(0) - 64;
  if (column > LAST_COLUMN) throw failure('out-of-bounds reference');
  return { column, row: Number(digits) };
}

function columnName(column: number): string {
  const last = String.fromCharCode(65 + ((column - 1) % 26));
  return column <= 26 ? last : columnName(Math.floor((column - 1) / 26)) + last;
}

function rangeAddresses(first: SyntaxNode, last: SyntaxNode): string[] {
  if (first.kind !== 'reference' || last.kind !== 'reference') {
    throw failure('unsupported range endpoints');
  }
  const start = readAddress(first.address);
  const end = readAddress(last.address);
  const width = end.column - start.column + 1;
  const height = end.row - start.row + 1;
  if (width < 1 || height < 1 || width * height > MAX_RANGE_CELLS) {
    throw failure('range exceeds bound');
  }
  return Array.from(
    { length: width * height },
    (_, index) =>
      columnName(start.column + (index % width)) + String(start.row + Math.floor(index / width)),
  );
}

/** Gives the value of any cell by its address, from the cells' trimmed texts; throws if it has none. */
export function makeCellReader(texts: ReadonlyMap<string, string>): (address: string) => number {
  const values = new Map<string, number>();
  const inProgress = new Set<string>();

  function valueOf(address: string): number {
    const text = texts.get(address);
    if (text === undefined) throw failure(`missing reference ${address}`);
    const known = values.get(address);
    if (known !== undefined) return known;
    if (inProgress.has(address)) throw failure(`cyclic reference ${address}`);
    inProgress.add(address);
    try {
      const value = bounded(readCell(address, text));
      values.set(address, value);
      return value;
    } finally {
      inProgress.delete(address);
    }
  }

  function readCell(address: string, text: string): number {
    if (text.startsWith('=')) return evaluate(makeSyntaxTree(tokens(text.slice(1))));
    if (!PLAIN_NUMBER.test(text)) throw failure(`non-numeric reference ${address}`);
    return Number(text);
  }

  function evaluate(node: SyntaxNode): number {
    switch (node.kind) {
      case 'number':
        return node.value;
      case 'reference':
        return valueOf(node.address);
      case 'sign':
        return node.negative ? -evaluate(node.operand) : evaluate(node.operand);
      case 'call':
        return aggregate(node);
      default:
        return operate(node);
    }
  }

  function operate({ operator, left, right }: Operation): number {
    if (operator === ':') throw failure('standalone range unsupported');
    const first = evaluate(left);
    const second = evaluate(right);
    if (operator === '/' && second === 0) throw failure('division by zero');
    return bounded(ARITHMETIC[operator](first, second));
  }

  function aggregate({ name, inputs }: Call): number {
    const values: number[] = [];
    const add = (value: number): void => {
      values.push(value);
      if (values.length > MAX_INPUTS) throw failure('aggregation exceeds bound');
    };
    for (const input of inputs) {
      if (input.kind === 'operation' && input.operator === ':') {
        for (const address of rangeAddresses(input.left, input.right)) add(valueOf(address));
      } else {
        add(evaluate(input));
      }
    }
    const total = values.reduce((sum, value) => sum + value, 0);
    const results = {
      SUM: total,
      AVERAGE: total / values.length,
      MIN: Math.min(...values),
      MAX: Math.max(...values),
    };
    return bounded(results[name], 'aggregate result');
  }

  return valueOf;
}
