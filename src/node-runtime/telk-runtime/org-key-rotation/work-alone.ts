// Keeps a recovery away from a rotation that is still running. Somebody may take a slow rotation for a
// dead one; undoing it while it replaces files would leave some of them under a key that nobody has.

import { claimFolder } from '../../common/folder-claim.js';
import { refused } from '../../workspace/key-rotation/refused.js';

/** Runs the work unless another process is at work on the same stage. */
export async function workAlone<Result>(
  stage: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const claim = await claimFolder(stage);
  if ('heldBy' in claim) throw refused('this key rotation or its recovery is still running', 503);
  try {
    return await work();
  } finally {
    await claim.release();
  }
}
