// The ordinary workspace records that AI work may be about.

import { is } from '../../../../public/common/shapes.js';
import { oneLine, textOf } from '../../../../public/common/text.js';

export const SOURCE_TYPES = [
  'task',
  'project',
  'note',
  'sheet',
  'form',
  'event',
  'decision',
  'file',
] as const;

export type SourceType = (typeof SOURCE_TYPES)[number];

export const isSourceType = is.oneOf(...SOURCE_TYPES);

export const isSharedClassification = is.oneOf(
  undefined,
  '',
  'general',
  'general-shared-no-sensitive-data',
);

/** Whether a record's scope field is unset or names this organization. */
export const isInScope = (scope: unknown, organizationId: string): boolean =>
  !scope || scope === organizationId;

/** A value as one line of text with single blanks. */
export const cleanText = (value: unknown): string => oneLine(textOf(value));
