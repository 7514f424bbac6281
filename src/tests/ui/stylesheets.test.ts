import assert from 'node:assert/strict';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';

const PAGES = fileURLToPath(new URL('../../public', import.meta.url));
/** A selector that ends, after `:has()`, with an element of any kind: `.row:has(select) > *`. */
const ANY_ELEMENT_AFTER_HAS =
  /[^\s,{}]*:has\((?:[^()]|\([^()]*\))*\)+\s*[\s>+~]\s*(?:\*|:(?!is\()[a-z-]+)\s*[,{]/g;

test('no added element makes the browser restyle everything around it', async () => {
  const files = await readdir(PAGES, { recursive: true });
  const sheets = files.filter((name) => name.endsWith('.css'));
  assert.ok(sheets.length > 0);
  const found: string[] = [];
  for (const name of sheets) {
    const text = await readFile(join(PAGES, name), 'utf8');
    found.push(...(text.match(ANY_ELEMENT_AFTER_HAS) ?? []).map((rule) => `${name}: ${rule}`));
  }
  assert.deepEqual(found, []);
});
