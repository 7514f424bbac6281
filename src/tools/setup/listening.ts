// Sets up the offline recognizer: packages, model, one trial of both. The manifest that puts them to
// use is written last, so until then the voice windows go on saying that they cannot listen.

import { readFile } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import {
  LISTENING_ENGINE,
  libraryFile,
  MODEL_NAME,
  manifestFile,
  modelFolder,
  packagesFolder,
  recognizerCommand,
} from '../../desktop/vesk-recognizer/installation.js';
import { runChild } from '../../node-runtime/common/child-process.js';
import { engineFolder } from '../../node-runtime/common/engines.js';
import {
  createFile,
  removeFile,
  removeFolder,
  renameOver,
  replaceFile,
} from '../../node-runtime/common/files.js';
import type { Environment } from '../../node-runtime/common/settings.js';
import { openArchive } from '../../public/documents/sheets/workbook/unzip.js';
import { download, type PinnedFile, type Progress } from './download.js';
import { installPackages, versionsIn } from './packages.js';

const ENGINE = new URL('./listening/', import.meta.url);

const MODEL: PinnedFile = {
  url: `https://alphacephei.com/vosk/models/${MODEL_NAME}.zip`,
  bytes: 41_205_931,
  sha256: '30f26242c4eb449f948e42cb302dd7a686cb29a3423a8367f99ff41780942498',
};
const MOST_UNPACKED_BYTES = 200_000_000;

interface ListeningSetup {
  readonly model?: PinnedFile;
  readonly environment?: Environment;
  readonly say?: (line: string) => void;
  readonly progress?: Progress;
}

/** The archive holds the model's folder, which gets its name only when everything is in it. */
async function unpackModel(file: string, root: string): Promise<void> {
  const archive = await openArchive(new Blob([await readFile(file)]), MOST_UNPACKED_BYTES);
  const partial = join(root, 'model.partial');
  await removeFolder(partial);
  for (const name of archive.names.filter((one) => !one.endsWith('/'))) {
    const path = resolve(partial, name);
    if (!path.startsWith(partial + sep))
      throw new Error(`The model's archive has a stray ${name}.`);
    const pieces: Uint8Array[] = [];
    for await (const piece of archive.read(name)) pieces.push(piece);
    await createFile(path, pieces);
  }
  await removeFile(manifestFile(root));
  await removeFolder(modelFolder(root));
  await renameOver(modelFolder(partial), modelFolder(root));
  await removeFolder(partial);
}

/** The recognizer loads its model before it looks for its stop file, so the microphone stays shut. */
async function tryOut(root: string, existingFile: string, environment: Environment): Promise<void> {
  const command = recognizerCommand({ root, stopFile: existingFile, environment });
  const { exitCode } = await runChild({
    ...command,
    mostOutput: 10_000,
    mostErrors: Infinity,
    timeoutMs: 120_000,
  });
  if (exitCode === 0) return;
  throw new Error(
    `The recognizer does not start and was not put to use. Remove ${root} and run the command again.`,
  );
}

export async function setUpListening(setup: ListeningSetup = {}): Promise<void> {
  const { model = MODEL, environment = process.env, say = console.log, progress } = setup;
  const root = engineFolder(LISTENING_ENGINE, environment);
  if (!libraryFile(root)) {
    throw new Error(`There is no offline recognizer for ${process.platform}-${process.arch}.`);
  }
  say(`Installing the recognizer in ${root} …`);
  await installPackages(packagesFolder(root), ENGINE);

  say(`Downloading ${MODEL_NAME} …`);
  const archive = `${modelFolder(root)}.zip`;
  await download(model, archive, progress);
  await unpackModel(archive, root);
  await tryOut(root, archive, environment);
  const manifest = { packages: versionsIn(ENGINE), model: MODEL_NAME, sha256: model.sha256 };
  await replaceFile(manifestFile(root), JSON.stringify(manifest, null, 2));
  say('Listening is set up. Open the voice window and say "VESK".');
}
