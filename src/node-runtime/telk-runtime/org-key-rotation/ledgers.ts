// Seals again what the node's services keep of AI work and its reviews.

import { join } from 'node:path';
import { fieldsOf } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { namesIn, readBytesFile } from '../../common/files.js';
import { refused } from '../../workspace/key-rotation/refused.js';
import {
  openFile,
  type Place,
  SEALED_ENDING,
  sealedPath,
  sealFile,
  taskFolder,
} from '../effects/shared/sealed-file.js';
import {
  isLedger,
  SEALED_STORES,
  type SealedStore,
  type StoreName,
} from '../effects/shared/sealed-stores.js';
import {
  bytesOf,
  compact,
  parsed,
  type Rekeying,
  readListed,
  unopenable,
  workOn,
} from './sealing.js';

interface Texts {
  readonly identity: string;
  readonly content: string;
  /**
   * Refuses a file whose name is not that of a task, in a store that has one file for each task.
   */
  readonly unknownName?: string;
}

const TEXTS: Readonly<Record<StoreName, Texts>> = {
  lessons: { identity: 'unknown reviewed memory format', content: 'reviewed memory data invalid' },
  documentReviews: {
    identity: 'unknown independent qualification review format',
    content: 'qualification review format invalid',
  },
  audits: {
    unknownName: 'unknown sheet audit file',
    identity: 'old sheet audit lacks cryptographic metadata',
    content: 'old spreadsheet audit failed signed payload binding',
  },
  peerReviews: {
    unknownName: 'unknown peer review file',
    identity: 'old peer review cryptographic metadata invalid',
    content: 'old peer review failed plaintext/identity checks',
  },
  analystReviews: {
    identity: 'human-reviewed analyst qualification ledger malformed',
    content: 'analyst qualification provenance invalid',
  },
};

/** Completes with the number of the file's records. */
function rekeyFile(rekeying: Rekeying, name: StoreName, place: Place, prior: Buffer) {
  const { oldKey, newKey, keyEpoch, stageFile } = rekeying;
  const store: SealedStore = SEALED_STORES[name];
  const path = sealedPath(store, place);
  return workOn(path, async () => {
    const file = fieldsOf(parsed(prior));
    const { plain, records } = openFile(store, oldKey, place, file, {
      ...TEXTS[name],
      refuse: refused,
      authentication: unopenable(file.iv, bytesOf(file.data)),
    });
    const { record: change, addToFile } = store.onKeyChange ?? {};
    const changedAt = new Date().toISOString();
    const content = change ? compact(records.map((record) => change(record, changedAt))) : plain;
    const fields = { ...file, encryptionKeyEpoch: keyEpoch, ...addToFile?.(file) };
    await stageFile(path, prior, compact(sealFile(store, newKey, content, fields)));
    return records.length;
  });
}

async function rekeyStore(rekeying: Rekeying, name: StoreName): Promise<number> {
  const { root, organizationId } = rekeying;
  const store: SealedStore = SEALED_STORES[name];
  if (isLedger(store)) {
    const prior = await readBytesFile(join(root, sealedPath(store, { organizationId })));
    return prior ? rekeyFile(rekeying, name, { organizationId }, prior) : 0;
  }
  const fileNames = await namesIn(join(root, taskFolder(store, organizationId)));
  for (const fileName of fileNames) {
    const place = { organizationId, graphTaskId: fileName.slice(0, -SEALED_ENDING.length) };
    if (!fileName.endsWith(SEALED_ENDING) || !isUuidInAnyCase(place.graphTaskId)) {
      throw refused(`${TEXTS[name].unknownName} requires owner reconciliation: ${fileName}`);
    }
    await rekeyFile(rekeying, name, place, await readListed(root, sealedPath(store, place)));
  }
  return fileNames.length;
}

/** Completes with the number of records of each store. */
export async function rekeySealedStores(rekeying: Rekeying): Promise<Record<StoreName, number>> {
  const counts = {} as Record<StoreName, number>;
  for (const name of Object.keys(SEALED_STORES) as StoreName[]) {
    counts[name] = await rekeyStore(rekeying, name);
  }
  return counts;
}
