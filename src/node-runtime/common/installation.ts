import { readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { fieldsOf } from '../../public/common/fields.js';
import { parseJson, textOf } from '../../public/common/text.js';

/** The folder of the built program, which holds `server.js` and `public/`. */
export const INSTALLATION_ROOT = resolve(dirname(fileURLToPath(import.meta.url)), '..', '..');

/** The digest of the program as it is on disk now, or the empty text where the build left none. */
export function buildDigest(): string {
  try {
    const mark = readFileSync(join(INSTALLATION_ROOT, '.build.json'), 'utf8');
    return textOf(fieldsOf(parseJson(mark)).digest);
  } catch {
    return '';
  }
}
