// The form in which the library's tables are written.

import type { SourceKey } from './sources.js';

export const CATEGORIES = [
  'Adventure & safety',
  'Emergency & incident',
  'Membership & consent',
  'Volunteers & screening',
  'Youth programs',
  'Group administration',
  'Finance & fundraising',
  'Recognition & outreach',
  'Property & equipment',
] as const;

export type ScoutsFormCategory = (typeof CATEGORIES)[number];

/**
 * What the system offers for a resource. Only a "draft" is its own worksheet; an "official" form,
 * a "restricted" one for protected information and a "legacy" one stay at their source.
 */
export const MODES = ['draft', 'official', 'restricted', 'legacy'] as const;

export type ScoutsFormMode = (typeof MODES)[number];

export interface CategoryRow {
  readonly title: string;
  readonly source: SourceKey;
  /** A draft when the row names none. */
  readonly mode?: ScoutsFormMode;
  /** The worksheet's headings, with a vertical bar between them. */
  readonly headings?: string;
  /** What the resource is not, and what has to stay in the association's own systems. */
  readonly note?: string;
  /** The AI employee who looks after the resource; Corra when the row names none. */
  readonly owner?: string;
}
