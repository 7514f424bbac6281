// A text that was replaced by somebody who had not seen it, as a device keeps it.

import { type Infer, is } from '../../common/shapes.js';
import { textOf } from '../../common/text.js';
import type { EntityType } from '../../log/core.js';

const isText = is.text();

export const StoredText = is.object({
  entityType: (value): value is EntityType => isText(value),
  entityId: isText,
  field: isText,
  /** Who wrote it; empty when the relay doesn't say. */
  userId: isText,
  /** The lines that were new in it. */
  lines: is.list(isText),
  /** The edit that stood in its place when it was kept. */
  replacedBy: is.optional(isText),
});

export type ReplacedText = Infer<typeof StoredText>;

export const linesOf = (value: unknown): string[] =>
  textOf(value)
    .split(/\r\n?|\n/)
    .map((line) => line.trimEnd())
    .filter((line) => line.trim() !== '');

export const without = (lines: readonly string[], others: readonly string[]): string[] => {
  const known = new Set(others);
  return lines.filter((line) => !known.has(line));
};
