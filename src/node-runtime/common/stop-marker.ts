import { join } from 'node:path';
import { fileIdentity, OWNER_FOLDER } from './files.js';

/**
 * Whether the operator has halted unattended work by placing a file `STOP` in the owner's folder.
 * Only a missing file means no: a marker that cannot be looked at is an error.
 */
export const hasStopMarker = async (root: string): Promise<boolean> =>
  (await fileIdentity(join(root, OWNER_FOLDER, 'STOP'))) !== null;
