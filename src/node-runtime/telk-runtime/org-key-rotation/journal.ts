// How many files are replaced as if they were one. Every new content and every prior one is put
// aside first; then a journal that names them appears in one step; only then is a file replaced.
// While the journal exists the prior state can be brought back, whatever was replaced by then, and
// removing it completes the change.

import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { type Infer, is } from '../../../public/common/shapes.js';
import { messageOf } from '../../../public/common/text.js';
import { sha256Hex } from '../../common/digests.js';
import {
  createFile,
  flushFolder,
  hasErrorCode,
  nameFile,
  namesIn,
  readBytesFile,
  readJsonFile,
  removeFile,
  removeFolder,
  replaceFile,
} from '../../common/files.js';
import { untilUnlocked } from '../../common/lock-file.js';
import {
  incomplete,
  journalOf,
  listPendingOrgKeyRotations,
  rotationsOf,
} from '../../workspace/key-rotation/pending.js';
import { refused } from '../../workspace/key-rotation/refused.js';
import { roomPath } from '../../workspace/workspace-rooms.js';
import { workAlone } from './work-alone.js';

export const TELK_ORG_REKEY_SCHEMA = 'krt.telk.offline-org-key-rotation.v1';

/** One file of the data root before and after. */
interface RotationChange {
  readonly relativePath: string;
  /** Names of files in the stage. */
  readonly backup: string;
  readonly replacement: string;
  readonly existed: boolean;
  readonly originalSha256: string;
  readonly nextSha256: string;
}

/** What undoing a rotation reads of its journal. */
const PutAside = is.object({
  stage: is.text(),
  changes: is.list(
    is.object({
      relativePath: is.text(),
      backup: is.text(),
      existed: is.boolean,
      originalSha256: is.text(),
    }),
  ),
});
type PutAside = Infer<typeof PutAside>;

/** Where a file of the data root lies; a path that leads out of it is refused. */
function targetOf(root: string, relativePath: string): string {
  const path = resolve(root, relativePath);
  if (relativePath === '' || !path.startsWith(root.endsWith(sep) ? root : `${root}${sep}`)) {
    throw refused('invalid storage path');
  }
  return path;
}

const replaceTarget = (path: string, data: Uint8Array): Promise<unknown> =>
  replaceFile(path, data, `${path}.${randomUUID()}.rekey-tmp`);

const TEMPORARY = /^(.+)\.[\da-f-]{36}\.rekey-tmp$/;

/** Removes what killed replacements left beside these files. */
async function removeLeftovers(paths: readonly string[]): Promise<void> {
  const targets = new Set(paths);
  for (const folder of new Set(paths.map((path) => dirname(path)))) {
    for (const name of await namesIn(folder)) {
      const [, target] = TEMPORARY.exec(name) ?? [];
      if (target && targets.has(join(folder, target))) await removeFile(join(folder, name));
    }
  }
}

const holds = async (path: string, digest: string): Promise<boolean> =>
  sha256Hex((await readBytesFile(path)) ?? '') === digest;

/** Brings every prior content back, the last replaced one first. */
async function applyRollback(root: string, { stage, changes }: PutAside): Promise<void> {
  await removeLeftovers(changes.map(({ relativePath }) => targetOf(root, relativePath)));
  for (const { relativePath, backup, existed, originalSha256 } of [...changes].reverse()) {
    const target = targetOf(root, relativePath);
    if (existed) {
      const bytes = await readFile(join(stage, basename(backup)));
      if (sha256Hex(bytes) !== originalSha256) {
        throw refused(`recovery backup hash invalid: ${relativePath}`, 503);
      }
      // What was not replaced stays as it is: the full disk or the closed folder that ended the
      // rotation would end its undoing as well. An earlier undoing may not be on disk yet.
      if (await holds(target, originalSha256)) await flushFolder(dirname(target));
      else await replaceTarget(target, bytes);
    } else {
      await removeFile(target);
    }
  }
}

/** Ends a rotation, or its undoing. From here on, nothing can be brought back. */
async function removeJournal(root: string, organizationId: string, stage: string): Promise<void> {
  await removeFile(journalOf(root, organizationId));
  try {
    // A power cut may bring a journal back whose removal is not on disk, and it would need its stage.
    await flushFolder(rotationsOf(root));
    await removeFolder(stage);
  } catch {
    // The change is complete without this. The folder is cleared away later.
  }
}

export type StageFile = (
  relativePath: string,
  prior: Uint8Array,
  next: Uint8Array,
) => Promise<void>;

interface Rotation<Prepared> {
  readonly root: string;
  readonly organizationId: string;
  readonly keyEpoch: number;
  /** Puts aside what files hold and what they are to hold. Nothing in the data root changes. */
  prepare(stageFile: StageFile): Promise<Prepared>;
  /** A last look before the first file is replaced; when it throws, nothing is. */
  readonly beforeReplacing?: (() => Promise<void>) | undefined;
}

/** Replaces all prepared files or none; completes with how many, and with what `prepare` has answered. */
export async function replaceTogether<Prepared>(rotation: Rotation<Prepared>) {
  const { root, organizationId, keyEpoch, prepare, beforeReplacing } = rotation;
  const rotations = rotationsOf(root);
  const stage = join(rotations, `stage-${organizationId}-${randomUUID()}`);
  const changes: RotationChange[] = [];

  const stageFile: StageFile = async (relativePath, prior, next) => {
    targetOf(root, relativePath);
    const number = String(changes.length).padStart(4, '0');
    const [backup, replacement] = [`old-${number}.bin`, `new-${number}.bin`];
    await createFile(join(stage, backup), prior);
    await createFile(join(stage, replacement), next);
    const [originalSha256, nextSha256] = [sha256Hex(prior), sha256Hex(next)];
    changes.push({ relativePath, backup, replacement, existed: true, originalSha256, nextSha256 });
  };

  async function writeJournal(): Promise<void> {
    const journal = {
      schema: TELK_ORG_REKEY_SCHEMA,
      organizationId,
      stage,
      keyEpoch,
      changes,
      createdAt: new Date().toISOString(),
      state: 'recovery-required-on-crash',
    };
    // Under its own name only once it is whole: half a journal could neither be undone nor ignored.
    const written = join(stage, 'journal.json');
    await createFile(written, JSON.stringify(journal));
    for (const folder of [stage, rotations, dirname(rotations), root]) await flushFolder(folder);
    try {
      await nameFile(written, journalOf(root, organizationId));
    } catch (error) {
      throw hasErrorCode(error, 'EEXIST') ? incomplete() : error;
    }
  }

  /**
   * The first file whose content differs from what it was at the start, or from what it is to
   * become.
   */
  async function differing(digest: 'originalSha256' | 'nextSha256'): Promise<string | undefined> {
    for (const change of changes) {
      const { relativePath } = change;
      if (!(await holds(targetOf(root, relativePath), change[digest]))) return relativePath;
    }
    return undefined;
  }

  /** Nothing may be replaced while a node runs, or beside another rotation. */
  async function assertStillAlone(): Promise<void> {
    // Both of two rotations see each other, or the later one sees what the earlier one changed.
    if ((await listPendingOrgKeyRotations(root)).length > 1) throw incomplete();
    await beforeReplacing?.();
    // The organization worker's command line can write to the room while no node runs. If it takes
    // the room's lock from now on, it finds the journal and writes nothing. If it has the lock
    // already, it may still be about to replace the room.
    await untilUnlocked(roomPath(root, organizationId));
    if ((await differing('originalSha256')) !== undefined) {
      throw refused('storage changed during offline rekey; refusing to overwrite');
    }
  }

  async function replaceAll(): Promise<void> {
    for (const { relativePath, replacement } of changes) {
      await replaceTarget(targetOf(root, relativePath), await readFile(join(stage, replacement)));
    }
  }

  async function committedFiles(): Promise<void> {
    const damaged = await differing('nextSha256');
    if (damaged !== undefined) throw refused(`new rekey data failed checksum: ${damaged}`);
  }

  async function undo(cause: unknown, restore: () => Promise<void>): Promise<never> {
    try {
      await restore();
      await removeJournal(root, organizationId, stage);
    } catch (error) {
      const text = `rekey failed AND recovery needs offline intervention: ${messageOf(error)}`;
      throw refused(text, 503);
    }
    throw cause;
  }

  return await workAlone(stage, async () => {
    let prepared: Prepared;
    try {
      prepared = await prepare(stageFile);
      await writeJournal();
    } catch (error) {
      await removeFolder(stage).catch(() => undefined);
      throw error;
    }
    try {
      // The journal itself has to be on disk before any file is replaced.
      await flushFolder(rotations);
      await assertStillAlone();
    } catch (error) {
      return undo(error, async () => undefined);
    }
    try {
      await replaceAll();
      await committedFiles();
      await removeJournal(root, organizationId, stage);
    } catch (error) {
      return undo(error, () => applyRollback(root, { stage, changes }));
    }
    return { changedFiles: changes.length, prepared };
  });
}

/** What an interrupted rotation had put aside; null when there is no journal. */
async function readJournal(root: string, organizationId: string): Promise<PutAside | null> {
  const journal = await readJsonFile(journalOf(root, organizationId));
  if (journal === null) return null;
  const isOwn = is.object({
    schema: is.oneOf(TELK_ORG_REKEY_SCHEMA),
    organizationId: is.oneOf(organizationId),
  });
  // The stage is removed in the end, so it can't be a folder of anything else.
  if (!isOwn(journal) || !PutAside(journal) || !basename(journal.stage).startsWith('stage-')) {
    throw refused('rotation journal integrity invalid', 503);
  }
  // The data root may have moved since, and what was put aside with it.
  return { stage: join(rotationsOf(root), basename(journal.stage)), changes: journal.changes };
}

/** Brings back the state before an interrupted rotation; completes with false when there is none. */
export async function restoreTogether(root: string, organizationId: string): Promise<boolean> {
  const found = await readJournal(root, organizationId);
  if (!found) return false;
  return await workAlone(found.stage, async () => {
    // Whoever was at work until now may have finished, and what was put aside may be half removed.
    const journal = await readJournal(root, organizationId);
    if (journal?.stage !== found.stage) return false;
    await applyRollback(root, journal);
    await removeJournal(root, organizationId, journal.stage);
    return true;
  });
}
