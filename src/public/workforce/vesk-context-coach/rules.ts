// What the coach looks for, in the order in which it says so.

import type { Activity } from './activities.js';
import { ROLE_BY_ACTIVITY } from './activities.js';
import type { Draft } from './draft.js';

export interface Rule {
  readonly id: string;
  readonly activities: readonly Activity[];
  readonly fires: (draft: Draft) => boolean;
  readonly message: string;
  /** What a requested review is told to look for. */
  readonly missing?: string;
}

const ALL = Object.keys(ROLE_BY_ACTIVITY) as readonly Activity[];
const WRITTEN: readonly Activity[] = ['document', 'note', 'form'];
const DATED: readonly Activity[] = ['event', 'meeting'];
const PLANNED: readonly Activity[] = ['task', 'project'];
const SHEET: readonly Activity[] = ['spreadsheet'];

const EVIDENCE = /source|reference|citation|evidence|background/i;
const REVIEWED = /reviewed by|approval|sign.off|reviewer/i;
const CELL_ERROR = /^#(?:REF!|DIV\/0!|VALUE!|NAME\?|N\/A)/i;

export const RULES: readonly Rule[] = [
  {
    id: 'title',
    activities: ALL,
    fires: ({ title }) => title === '',
    message: 'Give this work a descriptive title.',
    missing: 'title',
  },
  {
    id: 'scope',
    activities: WRITTEN,
    fires: ({ body }) => body.length < 100,
    message: 'Add the purpose, intended audience and expected outcome.',
    missing: 'purpose',
  },
  {
    id: 'evidence',
    activities: WRITTEN,
    fires: ({ body }) => !EVIDENCE.test(body),
    message: 'Identify approved references or source documents for accurate review.',
    missing: 'source evidence',
  },
  {
    id: 'reviewer',
    activities: [...WRITTEN, 'controlledDocument'],
    fires: ({ reviewer, body }) => reviewer === '' && !REVIEWED.test(body),
    message: 'Identify who should review or approve the document.',
    missing: 'reviewer',
  },
  {
    id: 'version',
    activities: ['controlledDocument'],
    fires: ({ version }) => version === '',
    message: 'Confirm the controlled-document version and review lifecycle.',
  },
  {
    id: 'cells',
    activities: SHEET,
    fires: ({ cells }) => cells.length === 0,
    message: 'Enter column headings and initial rows before analysis.',
    missing: 'data rows',
  },
  {
    id: 'formulas',
    activities: SHEET,
    fires: ({ cells }) => cells.length > 0 && !cells.some((value) => value.startsWith('=')),
    message: 'Consider validated formulas and calculated totals for numerical columns.',
  },
  {
    id: 'formula-error',
    activities: SHEET,
    fires: ({ cells, hasFormulaError }) =>
      hasFormulaError || cells.some((value) => CELL_ERROR.test(value)),
    message: 'Review spreadsheet error cells before relying on calculations.',
    missing: 'formula verification',
  },
  {
    id: 'sheet-review',
    activities: SHEET,
    fires: ({ reviewer }) => reviewer === '',
    message: 'Request an independent spreadsheet formula and assumptions review.',
  },
  {
    id: 'date',
    activities: DATED,
    fires: ({ date }) => date === '',
    message: 'Set the meeting or event date.',
    missing: 'date',
  },
  {
    id: 'time',
    activities: DATED,
    fires: ({ time }) => time === '',
    message: 'Add a start time and expected duration.',
    missing: 'start time',
  },
  {
    id: 'organizer',
    activities: DATED,
    fires: ({ owner }) => owner === '',
    message: 'Identify the responsible coordinator.',
    missing: 'organizer',
  },
  {
    id: 'agenda',
    activities: ['meeting'],
    fires: ({ body }) => body === '',
    message: 'Add agenda, participants and preparation material.',
    missing: 'agenda',
  },
  {
    id: 'responsible',
    activities: PLANNED,
    fires: ({ owner }) => owner === '',
    message: 'Identify a responsible person or team.',
    missing: 'owner',
  },
  {
    id: 'due',
    activities: PLANNED,
    fires: ({ date }) => date === '',
    message: 'Set a target date or milestone.',
    missing: 'deadline',
  },
  {
    id: 'acceptance',
    activities: PLANNED,
    fires: ({ body }) => body.length < 60,
    message: 'Define the deliverables and objective acceptance checks.',
    missing: 'acceptance criteria',
  },
];
