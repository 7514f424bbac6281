import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  isRecognizerInstalled,
  libraryFile,
  MODEL_NAME,
  modelFolder,
} from '../../desktop/vesk-recognizer/installation.js';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { zip } from '../../public/documents/sheets/workbook/zip.js';
import { setUpListening } from '../../tools/setup/listening.js';
import { installScriptedPackages, scratchFolder, serve } from '../support/desktop.js';

test('the recognizer is put to use only with a model that is unpacked and loads', {
  skip: !libraryFile(''),
}, async (t) => {
  const engines = await scratchFolder(t);
  const root = join(engines, 'listening');
  await installScriptedPackages(root);
  async function setUp(model: string, more: Readonly<Record<string, string>> = {}): Promise<void> {
    const files = { [`${MODEL_NAME}/`]: '', [`${MODEL_NAME}/am/final.mdl`]: model, ...more };
    const bytes = Buffer.from(await zip(files).arrayBuffer());
    const port = await serve(t, (_request, response) => response.end(bytes));
    await setUpListening({
      model: { url: `http://127.0.0.1:${port}/`, bytes: bytes.length, sha256: sha256Hex(bytes) },
      environment: { WOVENT_ENGINES_DIR: engines },
      say: () => {},
      progress: () => {},
    });
  }

  await assert.rejects(setUp('good', { '../../stray': '' }), /stray/);
  assert.ok(!existsSync(join(engines, 'stray')));
  await assert.rejects(setUp('damaged'), /was not put to use/);
  assert.ok(!isRecognizerInstalled(root));
  await setUp('good', { [`${MODEL_NAME}/graph/HCLr.fst`]: '' });
  assert.ok(isRecognizerInstalled(root));
  assert.deepEqual(await readdir(join(modelFolder(root), 'graph')), ['HCLr.fst']);
});
