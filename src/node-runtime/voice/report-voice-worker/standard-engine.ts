// Speaks with the standard voice: a WebAssembly program that sees one scratch folder and no more.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { createFile, removeFile } from '../../common/files.js';
import { standardEngineFile } from '../standard-voice.js';
import { type Recording, readRecording } from '../wav.js';
import { spokenText } from './spoken-text.js';

const TEXT_FILE = 'text.txt';
const AUDIO_FILE = 'text.wav';

/** Node has this global as well, but only the browser's type definitions declare it. */
declare const WebAssembly: {
  compile(bytes: Uint8Array): Promise<object>;
  instantiate(module: object, imports: object): Promise<object>;
};

export async function speakStandard(text: string, scratch: string): Promise<Recording> {
  const file = standardEngineFile();
  if (!file) throw new Error('The standard voice is not installed');
  const spoken = spokenText(text);
  if (!spoken) throw new Error('Nothing of the text can be said');
  // With V8's fast calls into WASI, Node 20 dies of a segmentation fault some way into a long text.
  setFlagsFromString('--no-turbo-fast-api-calls');
  const { WASI } = await import('node:wasi');
  const engine = await WebAssembly.compile(await readFile(file));
  const files = [join(scratch, TEXT_FILE), join(scratch, AUDIO_FILE)] as const;
  try {
    // Without the line feed the voice leaves out a last sentence of one word.
    await createFile(files[0], `${spoken}\n`);
    const system = new WASI({
      version: 'preview1',
      args: ['speak', '-voice', 'rms', '-f', TEXT_FILE, '-o', AUDIO_FILE],
      env: {},
      preopens: { '.': scratch },
      // Standard output is for the finished recording alone.
      stdout: process.stderr.fd,
      returnOnExit: true,
    });
    const exitCode = system.start(await WebAssembly.instantiate(engine, system.getImportObject()));
    if (exitCode !== 0) throw new Error(`The standard voice ended with code ${exitCode}`);
    return readRecording(await readFile(files[1]));
  } finally {
    await Promise.all(files.map(removeFile));
  }
}
