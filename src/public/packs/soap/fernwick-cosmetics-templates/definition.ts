// The form in which the record templates are written down.

import type { SourceKey } from './sources.js';

export const MANDATORY = 'Mandatory information / applicable regulatory duty';
export const CONDITIONAL = 'Required when applicable to the specific cosmetic or circumstance';
export const GMP = 'Recommended GMP / safety record; not a universally mandated government form';
export const INTERNAL = 'Internal controlled business record; not a legal filing';

export type Classification = typeof MANDATORY | typeof CONDITIONAL | typeof GMP | typeof INTERNAL;

export type Category =
  | 'Regulatory'
  | 'Health Canada Notification'
  | 'Labels & Claims'
  | 'Fragrance & Scent'
  | 'Soap Manufacturing'
  | 'Raw Materials'
  | 'GMP & Quality'
  | 'Distribution & Recall'
  | 'Document Control'
  | 'Customer Safety'
  | 'Finance & Operations'
  | 'Marketing & Sales';

export interface Definition {
  /** Two digits. The record's id and its document reference are made from them. */
  readonly number: string;
  readonly title: string;
  readonly category: Category;
  readonly classification: Classification;
  /** What the record has to hold, a short phrase each. */
  readonly fields: readonly string[];
  /** The regulations and the notification guide when the definition names none. */
  readonly sources?: readonly SourceKey[];
  /** Replaces the usual text on what the record is not. */
  readonly limits?: string;
}
