// Turns a formula into a tree: its tokens go through a shunting-yard into postfix order, and the
// tree grows out of that. Nothing is evaluated here, so a wrong formula fails before its references.

import { failure } from './failure.js';

type FunctionName = 'SUM' | 'AVERAGE' | 'MIN' | 'MAX';
type BinaryOperator = ':' | '*' | '/' | '+' | '-';

interface NumberNode {
  readonly kind: 'number';
  readonly value: number;
}

interface ReferenceNode {
  readonly kind: 'reference';
  readonly address: string;
}

export type SyntaxNode =
  | NumberNode
  | ReferenceNode
  | { readonly kind: 'sign'; readonly negative: boolean; readonly operand: SyntaxNode }
  | {
      readonly kind: 'operation';
      readonly operator: BinaryOperator;
      readonly left: SyntaxNode;
      readonly right: SyntaxNode;
    }
  | { readonly kind: 'call'; readonly name: FunctionName; readonly inputs: readonly SyntaxNode[] };

type Operator =
  | { readonly kind: 'sign'; readonly negative: boolean }
  | { readonly kind: 'operation'; readonly operator: BinaryOperator };

type PostfixItem =
  | NumberNode
  | ReferenceNode
  | Operator
  | { readonly kind: 'call'; readonly name: FunctionName; readonly inputCount: number };

/** An open parenthesis with the function that it belongs to, if any. */
interface Parenthesis {
  readonly kind: 'parenthesis';
  readonly name: FunctionName | undefined;
  commas: number;
}

const MAX_TOKENS = 180;
const TOKEN = /(\s+)|\d+(?:\.\d+)?|\.\d+|[A-Z]{1,3}[1-9]\d{0,3}|[A-Z]{2,8}|[()+*/,:-]/y;
const ADDRESS = /^[A-Z]+\d+$/;
const WORD = /^[A-Z]+$/;
const NUMBER = /^(?:\d{1,11}(?:\.\d{1,6})?|\.\d{1,6})$/;

/** Higher binds tighter. */
const RANKS: Readonly<Record<BinaryOperator, number>> = { ':': 5, '*': 3, '/': 3, '+': 2, '-': 2 };
const SIGN_RANK = 4;

const isFunctionName = (word: string): word is FunctionName =>
  word === 'SUM' || word === 'AVERAGE' || word === 'MIN' || word === 'MAX';

const isBinaryOperator = (token: string): token is BinaryOperator => Object.hasOwn(RANKS, token);

const rankOf = (operator: Operator): number =>
  operator.kind === 'sign' ? SIGN_RANK : RANKS[operator.operator];

export function tokens(formula: string): string[] {
  const found: string[] = [];
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < formula.length) {
    const match = TOKEN.exec(formula);
    if (match === null) throw failure('unrecognized formula syntax');
    if (match[1] !== undefined) continue;
    if (found.length === MAX_TOKENS) throw failure('formula exceeds execution bound');
    found.push(match[0]);
  }
  if (found.length === 0) throw failure('empty formula');
  return found;
}

function toPostfix(formula: readonly string[]): PostfixItem[] {
  const postfix: PostfixItem[] = [];
  const stack: (Operator | Parenthesis)[] = [];
  let valueExpected = true;
  let pending: FunctionName | undefined;

  /** Moves the operators on top that bind at least as tightly, down to the last parenthesis. */
  const release = (rank: number): Parenthesis | undefined => {
    for (let top = stack.at(-1); top !== undefined; top = stack.at(-1)) {
      if (top.kind === 'parenthesis') return top;
      if (rankOf(top) < rank) break;
      postfix.push(top);
      stack.pop();
    }
    return undefined;
  };

  formula.forEach((token, index) => {
    if (ADDRESS.test(token) || NUMBER.test(token)) {
      if (!valueExpected) throw failure('adjacent operands');
      postfix.push(
        ADDRESS.test(token)
          ? { kind: 'reference', address: token }
          : { kind: 'number', value: Number(token) },
      );
      valueExpected = false;
    } else if (WORD.test(token)) {
      if (!isFunctionName(token) || !valueExpected || formula[index + 1] !== '(') {
        throw failure('unsupported formula function');
      }
      pending = token;
    } else if (token === '(') {
      if (!valueExpected) throw failure('implicit multiplication unsupported');
      stack.push({ kind: 'parenthesis', name: pending, commas: 0 });
      pending = undefined;
    } else if (token === ',') {
      if (valueExpected) throw failure('missing function argument');
      const parenthesis = release(0);
      if (parenthesis?.name === undefined) throw failure('comma outside aggregation');
      parenthesis.commas += 1;
      valueExpected = true;
    } else if (token === ')') {
      const parenthesis = release(0);
      if (parenthesis === undefined) throw failure('unmatched right parenthesis');
      const { name, commas } = parenthesis;
      if (valueExpected) {
        throw failure(name === undefined ? 'empty grouped expression' : 'empty aggregate argument');
      }
      stack.pop();
      if (name !== undefined) postfix.push({ kind: 'call', name, inputCount: commas + 1 });
    } else if (isBinaryOperator(token)) {
      if (!valueExpected) {
        release(RANKS[token]);
        stack.push({ kind: 'operation', operator: token });
      } else if (token === '+' || token === '-') {
        // A sign applies to the operand after it, so no operator is taken from the stack yet.
        stack.push({ kind: 'sign', negative: token === '-' });
      } else {
        throw failure('binary operator without operand');
      }
      valueExpected = true;
    } else {
      throw failure('unsupported formula token');
    }
  });
  if (valueExpected) throw failure('incomplete formula');
  if (release(0) !== undefined) throw failure('unclosed formula parenthesis');
  return postfix;
}

export function makeSyntaxTree(formula: readonly string[]): SyntaxNode {
  const nodes: SyntaxNode[] = [];
  const take = (): SyntaxNode => {
    const node = nodes.pop();
    if (node === undefined) throw failure('incomplete formula');
    return node;
  };
  for (const item of toPostfix(formula)) {
    if (item.kind === 'sign') {
      nodes.push({ ...item, operand: take() });
    } else if (item.kind === 'operation') {
      const right = take();
      nodes.push({ ...item, left: take(), right });
    } else if (item.kind === 'call') {
      nodes.push({ kind: 'call', name: item.name, inputs: nodes.splice(-item.inputCount) });
    } else {
      nodes.push(item);
    }
  }
  return take();
}
