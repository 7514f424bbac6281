import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { deepFreeze } from '../../../public/common/frozen.js';
import { AI_DIRECTORY } from '../../../public/workforce/ai-directory.js';
import {
  ROLE_KNOWLEDGE_FILE,
  type RoleKnowledge,
  RoleKnowledgeCatalog,
} from '../../../public/workforce/role-knowledge.js';
import { sha256Hex } from '../../common/digests.js';
import { INSTALLATION_ROOT } from '../../common/installation.js';

export interface OccupationalCatalog extends RoleKnowledgeCatalog {
  /** The digest of the file's exact text. */
  readonly integritySha256: string;
  readonly byId: ReadonlyMap<string, RoleKnowledge>;
}

/** Reads a catalog that has exactly one role for each profile of the directory. */
export function parseOccupationalCatalog(text: string): OccupationalCatalog {
  const catalog: unknown = JSON.parse(text);
  if (RoleKnowledgeCatalog(catalog) && catalog.roles.length === AI_DIRECTORY.length) {
    // The directory's ids are unique, so a doubled role leaves one of them out.
    const byId = new Map(catalog.roles.map((role) => [role.roleId, role]));
    if (AI_DIRECTORY.every(({ id }) => byId.has(id))) {
      return Object.freeze({ ...deepFreeze(catalog), integritySha256: sha256Hex(text), byId });
    }
  }
  throw new Error(
    'Invalid occupational role catalog: source-backed roles must match the current Wovent directory exactly',
  );
}

let loaded: OccupationalCatalog | undefined;

/** The installation's catalog, read at the first use that succeeds. */
export function loadOccupationalCatalog(): OccupationalCatalog {
  loaded ??= parseOccupationalCatalog(
    readFileSync(join(INSTALLATION_ROOT, 'occupational-data', ROLE_KNOWLEDGE_FILE), 'utf8'),
  );
  return loaded;
}
