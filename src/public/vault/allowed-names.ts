// The name under which a protected record can hold a file whose own name it refuses.

import { attachmentTypeOf } from './record-rules.js';

const LONGEST_STEM = 130;

/**
 * The refused name without accents and with "_" for whatever else isn't allowed, or null for a file that no name
 * would make acceptable.
 */
export function allowedNameFor(filename: string): string | null {
  const plain = filename.normalize('NFKD').replace(/\p{M}/gu, '');
  const ending = /\.\w+$/.exec(plain)?.[0] ?? '';
  const stem = plain
    .slice(0, plain.length - ending.length)
    .replace(/[^\w .(),-]+/g, '_')
    .replace(/^[_ ]+|[_ ]+$/g, '');
  const name = (/[a-z]/i.test(stem) ? stem.slice(0, LONGEST_STEM) : 'Protected file') + ending;
  return attachmentTypeOf(name) ? name : null;
}
