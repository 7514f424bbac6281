// Lets one start at a time install and build. Two at once would delete and write each other's files, and
// could leave packages of which nothing but the names is installed, so that no later start would succeed.

import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { dirname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const PAUSE_MS = 200;
/** No start takes so long. An older sign's process id may be another program's by now. */
const LONGEST_MS = 3_600_000;

function isRunning(processId) {
  try {
    return process.kill(processId, 0);
  } catch (error) {
    return error.code === 'EPERM';
  }
}

/** Whether the process that the sign names is still at work. */
function isHeld(sign) {
  try {
    const { mtimeMs } = statSync(sign);
    const startOfMachine = Date.now() - uptime() * 1000;
    const processId = Number(readFileSync(sign, 'utf8'));
    // A container gives the same ids again after a restart, and this start is nobody it could wait for.
    const isOwn = processId === process.pid || processId === process.ppid;
    // An empty sign is just being written.
    const isAlive = !isOwn && (processId === 0 || isRunning(processId));
    return isAlive && mtimeMs > Math.max(startOfMachine, Date.now() - LONGEST_MS);
  } catch (error) {
    if (error.code === 'ENOENT') return false;
    throw error;
  }
}

/** Whether this process has put up the sign, and it is still there a moment later. */
async function putUp(sign) {
  mkdirSync(dirname(sign), { recursive: true });
  try {
    writeFileSync(sign, String(process.pid), { flag: 'wx' });
    // Another start may just have found an earlier sign abandoned, and take this one down in its place.
    await sleep(PAUSE_MS);
    return readFileSync(sign, 'utf8') === String(process.pid);
  } catch (error) {
    if (error.code === 'EEXIST' || error.code === 'ENOENT') return false;
    throw error;
  }
}

/**
 * Runs the work once no other start is at it. The sign is a file with the id of the process for whose end
 * the others wait. That is this one, until the work names another.
 */
export async function whileAlone(sign, work) {
  for (let hasSaid = false; !(await putUp(sign)); ) {
    if (!isHeld(sign)) {
      rmSync(sign, { force: true });
      continue;
    }
    if (!hasSaid) console.log('Another start is installing or building Wovent. Waiting for it …');
    hasSaid = true;
    await sleep(PAUSE_MS);
  }
  const takeDown = () => rmSync(sign, { force: true });
  // A step that fails ends the process.
  process.on('exit', takeDown);
  await work((processId) => writeFileSync(sign, String(processId)));
  process.off('exit', takeDown);
  takeDown();
}
