// The overview's tiles: the ways to the pages, and to what a member can do with organizations.

export interface Tile {
  readonly symbol: string;
  readonly title: string;
  readonly caption: string;
  /** The page that it opens, or the action that it starts. */
  readonly target: string;
}

const tile = (symbol: string, title: string, caption: string, target: string): Tile => ({
  symbol,
  title,
  caption,
  target,
});

const TEMPLATES = tile(
  '▤',
  'Templates',
  'Reusable documents, spreadsheets and standard forms',
  'templates',
);

const SCOUT_TEMPLATES = tile(
  '▤',
  'Templates',
  '105 Scouts Canada source forms and editable preparation templates',
  'templates',
);

export const toolTiles = (forScouts: boolean): readonly Tile[] => [
  tile('▦', 'Calendar & events', 'Meetings, outings and schedules', 'schedule'),
  tile('☑', 'Tasks & volunteers', 'Assignments and follow-ups', 'tasks'),
  tile('◫', 'Projects', 'Plans and milestones', 'projects'),
  tile('≡', 'Documents & notes', 'Agendas and meeting minutes', 'notes'),
  tile(
    '◉',
    'Messenger & video meetings',
    'Private encrypted chats, offline inbox, video calls and meeting rooms',
    'messenger',
  ),
  tile('▦', 'Spreadsheets', 'Editable grids, formulas and financial planning', 'spreadsheets'),
  tile('🛒', 'Shared shopping', 'Joint lists and purchasing', 'shopping'),
  tile('$', 'Budgets & expenses', 'Cost tracking and estimates', 'budgets'),
  tile('✓', 'Requests & approvals', 'Reviews and decision records', 'approvals'),
  tile('▤', 'Forms & checklists', 'Structured forms for homes and organizations', 'forms'),
  forScouts ? SCOUT_TEMPLATES : TEMPLATES,
  tile('⬡', 'Equipment', 'Inventory and resources', 'equipment'),
  tile('♙', 'People & roles', 'Volunteers and responsibilities', 'people'),
  tile(
    '▣',
    'Document Control · Corra',
    'Controlled files, JSON, versioning and Corra review tasks',
    'documents',
  ),
  tile(
    '▤',
    'Templates Library',
    'Organization templates, forms and controlled KRT legal sources',
    'templates',
  ),
  tile('◇', 'Decisions', 'Outcomes and change history', 'decisions'),
  tile(
    '⬡',
    'Universal AI Bridge',
    'Connect external AI and produce reviewed work with VESK',
    'aibridge',
  ),
  tile('◈', 'AI Workforce', 'Create and sync specialized AI employees', 'workforce'),
];

export const CONNECTION_TILES: readonly Tile[] = [
  tile(
    '⇄',
    'Switch organization',
    'Choose an existing family, nonprofit or corporate workspace',
    'switch-workspace',
  ),
  tile(
    '→',
    'Join organization',
    'Use a verified email invitation or one-time QR code with your existing Wovent account',
    'join-workspace',
  ),
  tile(
    '+',
    'Create organization',
    'Start a family, nonprofit, team or company workspace',
    'new-workspace',
  ),
  tile('♙', 'Human members', 'Verified names and organization-specific designations', 'members'),
  tile(
    '◈',
    'Upload organization logo',
    "Owner/admin: set the organization's header, switcher and favicon image",
    'upload-logo',
  ),
  tile('↻', 'Sync status', 'Check encrypted relay and offline changes', 'sync'),
];
