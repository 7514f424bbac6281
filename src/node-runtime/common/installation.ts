import { dirname, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

/** The folder of the built program, which holds `server.js` and `public/`. */
export const INSTALLATION_ROOT = resolve(dirname(fileURLToPath(import.meta.url)), '..', '..');
