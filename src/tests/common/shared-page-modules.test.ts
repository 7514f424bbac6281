// Whoever changes a page module must see when the node runs it too, so each of them says so.

import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, sep } from 'node:path';
import { test } from 'node:test';
import { INSTALLATION_ROOT } from '../../node-runtime/common/installation.js';

const MARK = '// The node runs this module too.\n';
const IMPORT = /(?:\bfrom|\bimport\(?)\s*'(\.[^']+\.js)'/g;

const modulesIn = (folder: string): string[] =>
  readdirSync(join(INSTALLATION_ROOT, folder), { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.js'))
    .map((name) => join(folder, name));

const textOf = (module: string): string => readFileSync(join(INSTALLATION_ROOT, module), 'utf8');

/** These modules and all that they load, now or later. */
function loadedBy(modules: readonly string[]): Set<string> {
  const loaded = new Set(modules);
  for (const module of loaded) {
    for (const [, path = ''] of textOf(module).matchAll(IMPORT)) {
      loaded.add(join(dirname(module), path));
    }
  }
  return loaded;
}

test('exactly the page modules that the node runs say so, but for those of common and log', () => {
  const isOfPages = (module: string): boolean =>
    module.startsWith(`public${sep}`) && !/^public.(?:common|log)\b/.test(module);
  const run = [...loadedBy(['server.js', ...modulesIn('node-runtime')])].filter(isOfPages);
  const marked = modulesIn('public').filter((module) => textOf(module).startsWith(MARK));
  assert.deepEqual(marked.toSorted(), run.toSorted());
});
