// Downloads one pinned file. It is written under a temporary name, where a later run can continue
// it, and gets its own name only when its digest is right.

import { existsSync, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { sha256OfFile } from '../../node-runtime/common/digests.js';
import {
  hasErrorCode,
  makeFolder,
  removeFile,
  renameOver,
} from '../../node-runtime/common/files.js';

const BAR_WIDTH = 30;

export interface PinnedFile {
  readonly url: string;
  readonly bytes: number;
  readonly sha256: string;
}

export type Progress = (done: number, whole: number) => void;

/**
 * Shows a bar that is redrawn in a terminal. In a log, it prints a line for every tenth of the
 * file.
 */
function progressBar(output: NodeJS.WriteStream = process.stdout): Progress {
  let shown = -1;
  return (done, whole) => {
    const step = Math.floor((done / whole) * (output.isTTY ? 1000 : 10));
    if (step === shown) return;
    shown = step;
    const bar = '#'.repeat(Math.floor((done / whole) * BAR_WIDTH)).padEnd(BAR_WIDTH, '-');
    const line = `[${bar}] ${Math.round(done / 1e6)} of ${Math.round(whole / 1e6)} MB`;
    output.write(output.isTTY ? `\r${line}${done === whole ? '\n' : ''}` : `${line}\n`);
  };
}

const sizeOf = (path: string): number => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

async function fetchRest({ url, bytes }: PinnedFile, part: string, progress: Progress) {
  const { host } = new URL(url);
  const from = sizeOf(part);
  const response = await fetch(url, { headers: from > 0 ? { range: `bytes=${from}-` } : {} }).catch(
    (cause: unknown) => {
      throw new Error(`${host} cannot be reached. Check the connection and try again.`, { cause });
    },
  );
  if (!response.ok || !response.body) {
    throw new Error(`${host} refused the download with status ${response.status}.`);
  }
  // A server that knows no ranges sends the file from its beginning.
  const goesOn = response.status === 206;
  let done = goesOn ? from : 0;
  // A hotel's sign-in page answers in the place of any server, and must not replace what is there.
  if (Number(response.headers.get('content-length')) !== bytes - done) {
    await response.body.cancel();
    throw new Error(
      `Something else than the file came from ${host}. If this network has a sign-in page, open it in a browser, and then run the command again.`,
    );
  }
  const file = await open(part, goesOn ? 'a' : 'w');
  try {
    for await (const chunk of response.body) {
      await file.writeFile(chunk);
      done += chunk.length;
      if (done > bytes) break;
      progress(done, bytes);
    }
    await file.sync();
  } catch (cause) {
    const reason = hasErrorCode(cause, 'ENOSPC') ? 'The disk is full' : 'The download broke off';
    throw new Error(`${reason}. Run the command again to go on from there.`, { cause });
  } finally {
    await file.close();
  }
}

export async function download(
  pinned: PinnedFile,
  path: string,
  progress = progressBar(),
): Promise<void> {
  if (existsSync(path) && (await sha256OfFile(path)) === pinned.sha256) return;
  const part = `${path}.part`;
  await makeFolder(dirname(path));
  if (sizeOf(part) < pinned.bytes) await fetchRest(pinned, part, progress);
  if ((await sha256OfFile(part)) !== pinned.sha256) {
    await removeFile(part);
    throw new Error('The download is damaged and was thrown away. Run the command again.');
  }
  await renameOver(part, path);
}
