// Lists the archive and the binders. A file is read again only after it has changed.

import { readdir, readFile, stat } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { compareTexts, messageOf } from '../../../../public/common/text.js';
import { fileIdentity, hasErrorCode, isFolder } from '../../../common/files.js';
import { logFailure } from '../../../common/log.js';
import { refusal } from '../../../common/refusal.js';
import {
  type CatalogEntry,
  describeFile,
  idOf,
  type LegalFile,
  type LegalFolder,
  listedType,
} from './entry.js';

export const MAX_BYTES = 80 * 1024 * 1024;
const FRESH_MS = 180_000;
const DEEPEST_FOLDER = 9;

interface ListedFile {
  readonly path: string;
  readonly identity: string | null;
  readonly entry: CatalogEntry;
}

export interface Catalog {
  readonly entries: readonly CatalogEntry[];
  readonly files: ReadonlyMap<string, ListedFile>;
  readonly skipped: readonly string[];
}

/**
 * Lists nothing for a file or folder that can't be read: it is protected or open elsewhere, was just
 * renamed, or has a name in an old encoding. It must not keep all others from being listed.
 */
function leaveOut(error: unknown): null {
  if (!hasErrorCode(error, 'ENOENT', 'EACCES', 'EPERM', 'EBUSY')) throw error;
  logFailure('Left out of the legal catalog:', messageOf(error));
  return null;
}

/** Symbolic links are neither files nor folders here, so nothing outside the source is reached. */
async function* filesOf(
  source: LegalFolder,
  isArchived: boolean,
  parts: readonly string[] = [],
): AsyncIterable<LegalFile> {
  if (parts.length > DEEPEST_FOLDER) throw new Error('Corporate legal source depth limit exceeded');
  const folder = join(source.folder, ...parts);
  const reading = readdir(folder, { withFileTypes: true });
  const isSource = parts.length === 0;
  for (const found of (await (isSource ? reading : reading.catch(leaveOut))) ?? []) {
    const { name } = found;
    if (found.isDirectory()) yield* filesOf(source, isArchived, [...parts, name]);
    const mime = found.isFile() && listedType(name, isArchived);
    const relativePath = [...parts, name].join('/');
    if (!mime || relativePath.startsWith('..')) continue;
    yield { label: source.label, isArchived, path: join(folder, name), relativePath, mime };
  }
}

/** Null for a file that is empty or too large. */
async function listFile(file: LegalFile, earlier?: ListedFile): Promise<ListedFile | null> {
  const { path } = file;
  // Taken before the reading: a file that changes meanwhile is read again next time.
  const identity = await fileIdentity(path);
  if (earlier?.path === path && earlier.identity === identity) return earlier;
  const { size } = await stat(path);
  if (size === 0 || size > MAX_BYTES) return null;
  return { path, identity, entry: await describeFile(file, await readFile(path)) };
}

async function buildCatalog(
  archive: LegalFolder,
  binders: readonly LegalFolder[],
  earlier?: Catalog,
): Promise<Catalog> {
  const files = new Map<string, ListedFile>();
  const skipped: string[] = [];
  for (const source of [archive, ...binders]) {
    if (!(await isFolder(source.folder))) {
      if (source === archive) {
        throw refusal(503, 'The legal source catalog is not installed on this node');
      }
      skipped.push(`${source.label} (directory unavailable)`);
      continue;
    }
    for await (const file of filesOf(source, source === archive)) {
      // Ids ignore case. Of "NDA.md" and "nda.md", one entry would lead to the other's file.
      const id = idOf(file);
      const listed =
        !files.has(id) && (await listFile(file, earlier?.files.get(id)).catch(leaveOut));
      if (listed) files.set(id, listed);
      else skipped.push(`${source.label}/${posix.basename(file.relativePath)}`);
    }
  }
  const entries = Array.from(files.values(), ({ entry }) => entry).sort(
    (a, b) => compareTexts(a.category, b.category) || compareTexts(a.title, b.title),
  );
  return { entries, files, skipped };
}

/** Gives the current catalog. Callers that find it stale at the same time share one build. */
export function createCatalogReader(
  archive: LegalFolder,
  binders: readonly LegalFolder[],
  now: () => number = Date.now,
): () => Promise<Catalog> {
  let kept: { readonly catalog: Catalog; readonly builtAt: number } | undefined;
  let building: Promise<Catalog> | undefined;

  async function rebuild(): Promise<Catalog> {
    const catalog = await buildCatalog(archive, binders, kept?.catalog);
    kept = { catalog, builtAt: now() };
    return catalog;
  }

  return async () => {
    if (kept && now() - kept.builtAt < FRESH_MS) return kept.catalog;
    building ??= rebuild().finally(() => {
      building = undefined;
    });
    return building;
  };
}
