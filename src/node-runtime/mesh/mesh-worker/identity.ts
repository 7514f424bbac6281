// A worker's two key pairs. Only the public halves ever leave its machine.

import { resolve } from 'node:path';
import { fieldsOf } from '../../../public/common/fields.js';
import { type Infer, is, read } from '../../../public/common/shapes.js';
import { textOf } from '../../../public/common/text.js';
import { hasErrorCode, publishFile, readJsonFile } from '../../common/files.js';
import { workerIdentity } from '../mesh-crypto.js';

const SCHEMA = 'wovent.mesh.worker-identity.v1';

const isIdentity = is.object({
  schema: is.oneOf(SCHEMA),
  signingPrivateKey: is.text({ min: 1 }),
  encryptionPrivateKey: is.text({ min: 1 }),
});

export type WorkerIdentity = Omit<Infer<typeof isIdentity>, 'schema'>;

const fileIn = (folder: string): string => resolve(folder, 'worker-identity.json');

/** A worker is enrolled anew every week, with the keys that its operator saw when it was made. */
async function existsAlready(identityFile: string): Promise<Error> {
  const identity = fieldsOf(await readJsonFile(identityFile).catch(() => null));
  const keys = ['signingPublicKey', 'encryptionPublicKey'].map(
    (name) => `\n${name}: ${textOf(identity[name]) || 'missing'}`,
  );
  return new Error(`${identityFile} exists already. Its public keys:${keys.join('')}`);
}

/** Never replaces an identity. */
export async function initializeWorker(folder: string) {
  const identityFile = fileIn(folder);
  const identity = workerIdentity();
  await publishFile(identityFile, JSON.stringify({ schema: SCHEMA, ...identity })).catch(
    async (error: unknown) => {
      throw hasErrorCode(error, 'EEXIST') ? await existsAlready(identityFile) : error;
    },
  );
  const { signingPublicKey, encryptionPublicKey } = identity;
  return { identityFile, signingPublicKey, encryptionPublicKey };
}

export async function loadWorkerIdentity(folder: string): Promise<WorkerIdentity> {
  const identity = await readJsonFile(fileIn(folder)).catch((error: unknown) => {
    // The parser's message would quote the text around the damage, which is a private key.
    if (error instanceof SyntaxError) return {};
    throw error;
  });
  if (identity === null) throw new Error(`There is no ${fileIn(folder)}; make one with init`);
  return read(isIdentity, identity, () => new Error('Invalid provisioned worker identity'));
}
