// What a complete record of each kind contains, and which roles may check it.

import { type Fields, fieldsOf, listOf } from '../../../../public/common/fields.js';
import { textOf } from '../../../../public/common/text.js';
import {
  isFormula,
  isHeading,
  namesReviewer,
  REVIEWER,
  type SampledCell,
} from '../../work-basis/organization-work-context/sheet-sample.js';
import type { SourceType } from '../../work-basis/organization-work-context.js';

interface Subject {
  readonly fields: Fields;
  /** All long fields, joined by blanks. */
  readonly text: string;
  readonly cells: readonly SampledCell[];
  readonly showsError: boolean;
}

type Test = (subject: Subject) => boolean;

interface Checklist {
  readonly roles: readonly string[];
  readonly checks: readonly (readonly [check: string, passes: Test, recommendation: string])[];
}

export const subjectOf = (fields: Fields, showsError: boolean): Subject => ({
  fields,
  showsError,
  text: [fields.body, fields.description, fields.agenda, fields.instructions].map(textOf).join(' '),
  cells: listOf(fields.cells)
    .map(fieldsOf)
    .map(({ address, value }) => ({ address: textOf(address), value: textOf(value) })),
});

const isPresent = (value: unknown): boolean =>
  typeof value === 'string' ? value.trim() !== '' : Number.isFinite(value) && value !== 0;

const has =
  (name: string): Test =>
  ({ fields }) =>
    isPresent(fields[name]);
const matches =
  (name: string, form: RegExp): Test =>
  ({ fields }) =>
    form.test(textOf(fields[name]));
const mentions =
  (words: RegExp): Test =>
  ({ text }) =>
    words.test(text);
const either =
  (one: Test, other: Test): Test =>
  (subject) =>
    one(subject) || other(subject);

const hasTitle = has('title');
const hasOwner = has('owner');
const hasStatus = has('status');
/** An error value that was typed or imported into a cell as its text. */
const CELL_ERROR = /#(?:REF!|DIV\/0!|VALUE!|NUM!|N\/A|NAME\?|CYCLE!)/i;
/** No page has a field for it, so people write it into the text. */
const PLACE =
  /\b(?:(?:location|venue|address|(?:class|board)?room|hall|\w*house|park|school|church|library|pub|gym|office|street|road|online|zoom|(?:at|in) (?:my|our|his|her|their)|meet(?:ing)? (?:at|in|link))\b|(?:place|where|https?):)/i;

const PLANNED_WORK: Checklist['checks'] = [
  [
    'Concrete deliverable',
    (subject) => hasTitle(subject) && (subject.text.length >= 35 || hasStatus(subject)),
    'State the deliverable and acceptance criteria.',
  ],
  ['Accountable owner', hasOwner, 'Name the responsible human owner.'],
  ['Due date', has('date'), 'Add a realistic deadline or a scheduled review checkpoint.'],
  ['Progress state', hasStatus, 'Record status and next milestone.'],
];

export const CHECKLISTS: Readonly<Record<SourceType, Checklist>> = {
  note: {
    roles: ['document-controller', 'project-manager', 'research-scientist'],
    checks: [
      ['A usable document title', hasTitle, 'Supply a specific document title and purpose.'],
      [
        'Substantive document content',
        ({ text }) => text.trim().length >= 80,
        'Add enough source-backed document content for a reviewer to assess.',
      ],
      [
        'Responsible reviewer',
        either(hasOwner, mentions(REVIEWER)),
        'Name the responsible human reviewer.',
      ],
      [
        'Source reference',
        mentions(/\b(?:source|reference|citation|evidence)\b/i),
        'Link the primary source or controlled supporting record.',
      ],
      [
        'Revision and next step',
        either(has('version'), mentions(/\b(?:version|revision|next step|follow.up)\b/i)),
        'Record the revision and the next human action.',
      ],
    ],
  },
  sheet: {
    roles: ['data-analyst', 'financial-analyst', 'accountant'],
    checks: [
      ['Readable spreadsheet title', hasTitle, 'Add a clear sheet title.'],
      [
        'Verified nonempty cells',
        ({ cells }) => cells.filter(({ value }) => value !== '').length >= 2,
        'Complete enough verified cells to support a meaningful review.',
      ],
      [
        'Column headings or assumptions',
        ({ cells }) => cells.some(isHeading),
        'Add descriptive first-row headings and explain assumptions.',
      ],
      [
        'Formula/output integrity',
        ({ cells, showsError }) =>
          !showsError && !cells.some(({ value }) => CELL_ERROR.test(value)),
        'Investigate visible spreadsheet calculation errors; numeric correctness is NOT yet independently audited.',
      ],
      [
        'Declared calculation method',
        ({ cells }) => cells.some(isFormula),
        'Specify which formulas or methods generate the results, or mark inputs-only.',
      ],
      [
        'Responsible reviewer',
        either(hasOwner, ({ cells }) => cells.some(namesReviewer)),
        'Assign a responsible spreadsheet reviewer.',
      ],
    ],
  },
  event: {
    roles: ['executive-assistant', 'project-manager', 'operations-manager'],
    checks: [
      [
        'Calendar date',
        matches('date', /^\d{4}-\d\d-\d\d$/),
        'Set a valid YYYY-MM-DD meeting date.',
      ],
      [
        'Meeting time',
        matches('time', /^\d\d:\d\d/),
        'Set the meeting time and intended time zone.',
      ],
      [
        'Agenda or purpose',
        ({ text }) => text.trim().length >= 35,
        'Add a short agenda, purpose and preparation items.',
      ],
      ['Organizer', hasOwner, 'Assign a meeting organizer.'],
      [
        'Location or meeting link',
        either(has('location'), mentions(PLACE)),
        'Specify the meeting location or approved virtual meeting details.',
      ],
    ],
  },
  form: {
    roles: ['document-controller', 'compliance', 'operations-manager'],
    checks: [
      ['Form title', hasTitle, 'Provide a form title and purpose.'],
      [
        'Required fields or instructions',
        ({ text }) => text.length >= 30,
        'Describe required fields and completion instructions.',
      ],
      ['Human approver', hasOwner, 'Assign the reviewer of this form.'],
    ],
  },
  decision: {
    roles: ['compliance', 'project-manager', 'operations-manager'],
    checks: [
      [
        'Decision summary',
        (subject) => hasTitle(subject) && subject.text.length >= 35,
        'Write the proposed decision and its rationale.',
      ],
      [
        'Alternatives and evidence',
        mentions(/\b(?:alternative|option|evidence|source)\b/i),
        'Record alternatives and evidence before approval.',
      ],
      ['Decision owner', hasOwner, 'Identify the human authorized to approve.'],
    ],
  },
  file: {
    roles: ['document-controller', 'project-manager'],
    checks: [
      ['Document identity', hasTitle, 'Supply a controlled filename/title.'],
      [
        'Version metadata',
        has('version'),
        'Confirm the current approved revision or draft version.',
      ],
      ['Human reviewer', hasOwner, 'Identify who reviews this controlled file.'],
      [
        'Source metadata',
        hasStatus,
        'Check document lifecycle and source integrity in Document Control.',
      ],
    ],
  },
  task: {
    roles: ['project-manager', 'operations-manager', 'executive-assistant'],
    checks: PLANNED_WORK,
  },
  project: {
    roles: ['project-manager', 'operations-manager', 'qa-engineer'],
    checks: PLANNED_WORK,
  },
};
