import { parseJson } from '../../../public/common/text.js';

/**
 * Reads the JSON that a model was asked for; undefined when it says anything else. Many models put it
 * into a Markdown code block, whatever they are told.
 */
export function readModelJson(text: string): unknown {
  const [, block = text] = /^```\w*(.*)```$/s.exec(text.trim()) ?? [];
  return parseJson(block);
}
