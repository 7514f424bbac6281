// Starts, tests and builds Wovent. An older Node.js can't even read the program that does so, and would
// only report a syntax error. This file says which one is needed, so it has nothing that Node.js 12 lacks,
// which several systems still install.
import { readFileSync } from 'node:fs';

const { engines } = JSON.parse(readFileSync(new URL('package.json', import.meta.url), 'utf8'));
const numbers = (text) => text.match(/\d+/g).map(Number);
const [[major, minor], [neededMajor, neededMinor]] = [process.version, engines.node].map(numbers);

if (major > neededMajor || (major === neededMajor && minor >= neededMinor)) {
  void import('./config/commands.js');
} else {
  const needed = `${neededMajor}.${neededMinor}`;
  console.error(`Wovent needs Node.js ${needed} or later, and this is ${process.version}.`);
  process.exitCode = 1;
}
