// The overview's tiles: the ways to the pages, and to what a member can do with organizations.

import type { IconName } from '../ui/icons.js';

export interface Tile {
  readonly icon: IconName;
  readonly title: string;
  readonly caption: string;
  /** The page that it opens, or the action that it starts. */
  readonly target: string;
}

const tile = (icon: IconName, title: string, caption: string, target: string): Tile => ({
  icon,
  title,
  caption,
  target,
});

const TEMPLATES = tile(
  'template',
  'Templates',
  'Reusable documents, spreadsheets and standard forms',
  'templates',
);

const SCOUT_TEMPLATES = tile(
  'template',
  'Templates',
  '105 Scouts Canada source forms and editable preparation templates',
  'templates',
);

export const toolTiles = (forScouts: boolean): readonly Tile[] => [
  tile('event', 'Calendar & events', 'Meetings, outings and schedules', 'schedule'),
  tile('task', 'Tasks & volunteers', 'Assignments and follow-ups', 'tasks'),
  tile('project', 'Projects', 'Plans and milestones', 'projects'),
  tile('note', 'Documents & notes', 'Agendas and meeting minutes', 'notes'),
  tile(
    'messenger',
    'Messenger & video meetings',
    'Private encrypted chats, offline inbox, video calls and meeting rooms',
    'messenger',
  ),
  tile('sheet', 'Spreadsheets', 'Editable grids, formulas and financial planning', 'spreadsheets'),
  tile('shopping', 'Shared shopping', 'Joint lists and purchasing', 'shopping'),
  tile('expense', 'Budgets & expenses', 'Cost tracking and estimates', 'budgets'),
  tile('approval', 'Requests & approvals', 'Reviews and decision records', 'approvals'),
  tile('form', 'Forms & checklists', 'Structured forms for homes and organizations', 'forms'),
  forScouts ? SCOUT_TEMPLATES : TEMPLATES,
  tile('equipment', 'Equipment', 'Inventory and resources', 'equipment'),
  tile('member', 'People & roles', 'Volunteers and responsibilities', 'people'),
  tile(
    'document-control',
    'Document Control · Corra',
    'Controlled files, JSON, versioning and Corra review tasks',
    'documents',
  ),
  tile(
    'library',
    'Templates Library',
    'Organization templates, forms and controlled KRT legal sources',
    'templates',
  ),
  tile('decision', 'Decisions', 'Outcomes and change history', 'decisions'),
  tile(
    'bridge',
    'Universal AI Bridge',
    'Connect external AI and produce reviewed work with VESK',
    'aibridge',
  ),
  tile('workforce', 'AI Workforce', 'Create and sync specialized AI employees', 'workforce'),
];

export const CONNECTION_TILES: readonly Tile[] = [
  tile(
    'switch',
    'Switch organization',
    'Choose an existing family, nonprofit or corporate workspace',
    'switch-workspace',
  ),
  tile(
    'join',
    'Join organization',
    'Use a verified email invitation or one-time QR code with your existing Wovent account',
    'join-workspace',
  ),
  tile(
    'organization',
    'Create organization',
    'Start a family, nonprofit, team or company workspace',
    'new-workspace',
  ),
  tile(
    'verified',
    'Human members',
    'Verified names and organization-specific designations',
    'members',
  ),
  tile(
    'image',
    'Upload organization logo',
    "Owner/admin: set the organization's header, switcher and favicon image",
    'upload-logo',
  ),
  tile('sync', 'Sync status', 'Check encrypted relay and offline changes', 'sync'),
];
