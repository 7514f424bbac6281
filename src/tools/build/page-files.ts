// What the build works out about the pages' files: which ones a page needs at its start, and which
// ones the offline worker keeps. Names are paths below the page folder.

import { createHash } from 'node:crypto';
import { posix } from 'node:path';

type Read = (name: string) => Buffer | string;

const SCRIPT = /<script type="module" src="([^"]+)"/g;
const LATER = /<template [^>]*data-module="([^"]+)">/g;
/** The compiler puts each import and re-export at the start of a line; `import()` is not meant. */
const STATIC_IMPORT = /^(?:import|export)\s(?:[^;'"`(]*?\sfrom\s)?['"](\.[^'"]+)['"]/gm;

const namedIn = (name: string, pattern: RegExp, read: Read): string[] =>
  Array.from(String(read(name)).matchAll(pattern), ([, path = '']) =>
    posix.join(posix.dirname(name), path),
  );

/** Some modules, and those that they import directly or through one another. */
function withImports(names: readonly string[], read: Read): string[] {
  const modules = new Set(names);
  for (const name of modules) {
    for (const imported of namedIn(name, STATIC_IMPORT, read)) modules.add(imported);
  }
  return [...modules];
}

/**
 * A page with its start modules named in its head. The browser then asks for all of them at once,
 * and not for one level of imports after the other. An empty `<template data-module>` gets the names
 * of what that module needs besides, for the page to put into its head when the time has come.
 */
export function announceStart(page: string, read: Read): string {
  const folder = posix.dirname(page);
  const links = (modules: readonly string[], known: readonly string[]): string =>
    modules
      .filter((name) => !known.includes(name))
      .map((name) => {
        const kind = name.endsWith('.json') ? ' as="json"' : '';
        return `<link rel="modulepreload" href="./${posix.relative(folder, name)}"${kind} />\n`;
      })
      .join('');
  const scripts = namedIn(page, SCRIPT, read);
  const start = withImports(scripts, read);
  return String(read(page))
    .replace(
      LATER,
      (tag, path: string) => tag + links(withImports([posix.join(folder, path)], read), start),
    )
    .replace('</head>', () => `${links(start, scripts)}</head>`);
}

/** Tells these files from those of any other build that differ in anything. */
export function versionOf(files: readonly string[], read: Read): string {
  const digest = createHash('sha256');
  for (const name of [...files].sort()) digest.update(`${name}\n`).update(read(name));
  return digest.digest('hex');
}

/** A page that knows its version. */
export const markVersion = (page: string, version: string): string =>
  page.replace('</head>', () => `<meta name="version" content="${version}" />\n</head>`);

/**
 * The offline worker, below the list of the files that it keeps. The version makes every changed
 * build a new worker, which fetches all files again: otherwise a page not opened since would stay old
 * among new ones.
 */
export function offlineWorker(files: readonly string[], read: Read, version: string): string {
  const kept = files.filter((name) => name !== 'sw.js' && !/\.(txt|md|map)$/.test(name)).sort();
  const addresses = ['', ...kept].map((name) => `./${name}`);
  // Not every browser takes a module as a worker, and the compiler marks each file as one.
  const program = String(read('sw.js')).replace(/^export \{\};$/m, '');
  return `const VERSION = '${version}';\nconst PAGE_FILES = ${JSON.stringify(addresses, null, 2)};\n${program}`;
}
