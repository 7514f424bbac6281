import type { LanguageModel } from '../../node-runtime/workforce/local-adapter/runtime.js';

type Order = Parameters<LanguageModel['complete']>[0];

/** A model whose tokens are four characters long and that says what it is told to. */
export function modelSaying(text: string | ((order: Order) => string), isCut = false) {
  const prompts: string[] = [];
  const model: LanguageModel = {
    name: 'Scripted',
    countTokens: (counted) => Math.ceil(counted.length / 4),
    async complete(order) {
      prompts.push(`${order.system}\n${order.prompt}`);
      return { text: typeof text === 'string' ? text : text(order), isCut };
    },
  };
  return { ...model, prompts };
}
