// The one place that knows the inference library. It is no dependency of Wovent: the setup installs it
// beside the model, so the little that is used of it is typed here.

import { createRequire } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { messageOf } from '../../../public/common/text.js';
import { AdapterFailure, type FailureClass } from './failure.js';
import { type InstalledModel, requireUsableModel } from './installed-model.js';

export const RUNTIME_PACKAGE = 'node-llama-cpp';
/**
 * For Apple Silicon, the library is only built for the graphics processor. None of the model's
 * layers are put there, so the processor still does the work.
 */
export const HAS_ONLY_METAL = process.platform === 'darwin' && process.arch === 'arm64';

const THREADS = 2;
const CONTEXT_TOKENS = 2560;
/** Seconds after this process began at which writing stops; the node gives up after 85. */
const DEADLINE_SECONDS = 78;
/** How many of its latest tokens the model is kept from repeating. */
const REPEAT_WINDOW = 64;

export interface Completion {
  readonly text: string;
  /** Whether the tokens or the time ran out before the model was done. */
  readonly isCut: boolean;
}

export interface LanguageModel {
  readonly name: string;
  countTokens(text: string): number;
  /** Always the same for the same prompt. With choices, the text is one of them. */
  complete(order: {
    readonly system: string;
    readonly prompt: string;
    readonly maxTokens: number;
    readonly choices?: readonly string[];
  }): Promise<Completion>;
}

interface Library {
  getLlama(options: object): Promise<{
    createGrammar(options: { readonly grammar: string }): Promise<unknown>;
    loadModel(options: object): Promise<{
      tokenize(text: string): readonly number[];
      createContext(options: object): Promise<{ getSequence(): unknown }>;
    }>;
  }>;
  LlamaChatSession: new (
    options: object,
  ) => {
    promptWithMeta(
      prompt: string,
      options: object,
    ): Promise<{ readonly responseText: string; readonly stopReason: string }>;
  };
}

const failAs =
  (otherwise: FailureClass) =>
  (error: unknown): never => {
    const lacksMemory = /memory|allocat|\bv?ram\b/i.test(messageOf(error));
    throw new AdapterFailure(lacksMemory ? 'MemoryError' : otherwise, error);
  };

const grammarOf = (choices: readonly string[]): string =>
  `root ::= ${choices.map((choice) => JSON.stringify(choice)).join(' | ')}`;

async function loadRuntime(folder: string) {
  const entry = createRequire(join(folder, 'package.json')).resolve(RUNTIME_PACKAGE);
  const library = (await import(pathToFileURL(entry).href)) as Library;
  const llama = await library.getLlama({
    gpu: HAS_ONLY_METAL ? 'metal' : false,
    build: 'never',
    skipDownload: true,
    maxThreads: THREADS,
    // Standard output carries the receipt, and the node stops a worker that says much elsewhere.
    logLevel: 'disabled',
    progressLogs: false,
    logger: () => {},
  });
  return { library, llama };
}

export async function openLanguageModel(installed: InstalledModel): Promise<LanguageModel> {
  await requireUsableModel(installed);
  const { library, llama } = await loadRuntime(installed.runtime).catch(
    failAs('ModelSetupDamaged'),
  );
  const model = await llama
    .loadModel({ modelPath: installed.file, gpuLayers: 0 })
    .catch(failAs('ModelFileDamaged'));
  const context = await model
    .createContext({ contextSize: CONTEXT_TOKENS, threads: THREADS })
    .catch(failAs('MemoryError'));
  // The beginning that two prompts have in common is processed only once.
  const contextSequence = context.getSequence();

  return {
    name: installed.name,
    countTokens: (text) => model.tokenize(text).length,
    async complete({ system, prompt, maxTokens, choices }) {
      const session = new library.LlamaChatSession({ contextSequence, systemPrompt: system });
      const secondsLeft = Math.max(1, DEADLINE_SECONDS - process.uptime());
      const { responseText, stopReason } = await session.promptWithMeta(prompt, {
        ...(choices && { grammar: await llama.createGrammar({ grammar: grammarOf(choices) }) }),
        temperature: 0,
        repeatPenalty: { penalty: 1.1, lastTokens: REPEAT_WINDOW },
        maxTokens,
        signal: AbortSignal.timeout(Math.round(secondsLeft * 1000)),
        stopOnAbortSignal: true,
      });
      return { text: responseText, isCut: stopReason === 'maxTokens' || stopReason === 'abort' };
    },
  };
}
