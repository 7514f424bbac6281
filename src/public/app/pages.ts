// The pages, and the types of records that members edit: their names, words and icons.

import type { EntityType } from '../log/core.js';
import { ADDITIONAL_SECTIONS } from '../log/workspace-profiles.js';
import type { IconName } from '../ui/icons.js';

interface PageEntry {
  readonly title: string;
  readonly subtitle: string;
}

/** Every page by its key. */
export const PAGES: ReadonlyMap<string, PageEntry> = new Map([
  ['overview', { title: 'Overview', subtitle: 'Your people, plans and updates in one workspace.' }],
  [
    'schedule',
    { title: 'Organization schedule', subtitle: 'Meetings, events and group activities.' },
  ],
  [
    'tasks',
    {
      title: 'Tasks & volunteers',
      subtitle: 'Coordinate responsibilities and track progress.',
    },
  ],
  ['projects', { title: 'Projects', subtitle: 'Shared planning across any device.' }],
  [
    'notes',
    {
      title: 'Notes & documents',
      subtitle: 'Keep agendas, plans and supporting notes together.',
    },
  ],
  [
    'equipment',
    {
      title: 'Equipment',
      subtitle: 'Coordinate shared resources and supply checklists.',
    },
  ],
  [
    'people',
    {
      title: 'People & roles',
      subtitle: 'Adult coordinators and volunteer responsibilities.',
    },
  ],
  [
    'documents',
    {
      title: 'Document Control',
      subtitle: 'Versioned organization work, uploaded files, review states and encrypted archives',
    },
  ],
  [
    'spreadsheets',
    { title: 'Spreadsheets', subtitle: 'Editable offline spreadsheets, formulas and CSV.' },
  ],
  [
    'messenger',
    {
      title: 'Messenger & Meetings',
      subtitle: 'Encrypted organization chat, offline inbox and WebRTC calls',
    },
  ],
  [
    'protected',
    {
      title: 'Protected Records',
      subtitle: 'Individually authorized encrypted records, separate from the shared workspace.',
    },
  ],
  [
    'workforce',
    {
      title: 'AI Workforce',
      subtitle: 'Manage synchronized AI employees, knowledge and assignments',
    },
  ],
  [
    'aibridge',
    {
      title: 'Universal AI Bridge',
      subtitle: 'Connect approved providers and prepare reviewable AI work inside Wovent',
    },
  ],
  [
    'reporting',
    {
      title: 'VESK Reports',
      subtitle: 'Daily AI employee briefings, source evidence and approved VESK narration',
    },
  ],
  [
    'templates',
    {
      title: 'Templates',
      subtitle: 'Scouts Canada forms, official sources and reusable Wovent documents.',
    },
  ],
  ...ADDITIONAL_SECTIONS.map(
    ({ page, title, description }) => [page, { title, subtitle: description }] as const,
  ),
]);

/** The type of records that a section's page lists. */
export const TYPES: ReadonlyMap<string, EntityType> = new Map<string, EntityType>([
  ['schedule', 'event'],
  ['tasks', 'task'],
  ['projects', 'project'],
  ['notes', 'note'],
  ['equipment', 'equipment'],
  ['people', 'member'],
  ...ADDITIONAL_SECTIONS.map(({ page, type }) => [page, type] as const),
]);

/** What one record of a type is called. */
export const SINGULAR: ReadonlyMap<string, string> = new Map([
  ['event', 'event'],
  ['task', 'task'],
  ['project', 'project'],
  ['note', 'note'],
  ['equipment', 'equipment'],
  ['member', 'adult role'],
  ...ADDITIONAL_SECTIONS.map(({ type, singular }) => [type, singular] as const),
]);

export const ICONS: ReadonlyMap<string, IconName> = new Map<string, IconName>([
  ['event', 'event'],
  ['task', 'task'],
  ['project', 'project'],
  ['note', 'note'],
  ['equipment', 'equipment'],
  ['member', 'member'],
  ...ADDITIONAL_SECTIONS.map(({ type, icon }) => [type, icon] as const),
]);

const editable: ReadonlySet<unknown> = new Set(TYPES.values());

/** Whether members edit records of this type in the item editor. */
export const isEditable = (type: unknown): type is EntityType => editable.has(type);
