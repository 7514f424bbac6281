// Wovent's own adapter for the model on this machine: one request on standard input, one receipt on
// standard output. Questions are answered with quotes, and other work by a language model if one is set up.
//
//   node local-adapter.js MANIFEST < request.json

import { text } from 'node:stream/consumers';
import { isMainModule } from '../common/main-module.js';
import { failureClassOf } from './local-adapter/failure.js';
import { readInstalledModel } from './local-adapter/installed-model.js';
import { answerWithModel } from './local-adapter/model-answer.js';
import { answerByQuoting, answerByWords } from './local-adapter/quoted-answer.js';
import { openLanguageModel } from './local-adapter/runtime.js';
import { type Draft, readRequest } from './local-adapter/sources.js';
import { REASONING_SCHEMA, type ReasoningReceipt, type ReasoningRequest } from './reasoning.js';

const READER_PROBE_MS = 500;

async function draftFor(request: ReasoningRequest, manifest: string): Promise<Draft> {
  // Loading a model takes seconds, and most questions have the words of their lesson.
  const found = answerByWords(request);
  if (found) return found;
  const installed = await readInstalledModel(manifest);
  if (!installed) return answerByQuoting(request);
  return answerWithModel(request, await openLanguageModel(installed));
}

async function receiptFor(input: string, manifest: string): Promise<ReasoningReceipt> {
  const request = readRequest(input);
  const { cited, ...draft } = await draftFor(request, manifest);
  return {
    schema: REASONING_SCHEMA,
    organizationId: request.organizationId,
    employeeId: request.employeeId,
    ...draft,
    sourceHashes: [...new Map(cited.map(({ id, sha256 }) => [id, { id, sha256 }])).values()],
    cpuOnly: true,
    gpuLayers: 0,
    externalActionExecuted: false,
    seconds: Math.round(process.uptime() * 1000) / 1000,
  };
}

/** The runtime's threads would keep the process alive, so it ends as soon as the output is out. */
function finish(exitCode: number, output: object): void {
  process.stdout.write(JSON.stringify(output), () => process.exit(exitCode));
}

/**
 * A node that is killed cannot stop its adapter, which would hold the model's gigabytes until it has
 * an answer for nobody. Writing to a pipe whose reader is gone fails, and blanks before a
 * JSON text mean nothing.
 */
function endWithReader(): void {
  // `exit` would wait for a thread that is loading or running the model.
  process.stdout.on('error', () => process.kill(process.pid, 'SIGKILL'));
  setInterval(() => process.stdout.write(' '), READER_PROBE_MS).unref();
}

if (isMainModule(import.meta.url)) {
  endWithReader();
  try {
    finish(0, await receiptFor(await text(process.stdin), process.argv[2] ?? ''));
  } catch (error) {
    console.error(error);
    finish(1, { error: failureClassOf(error) });
  }
}
