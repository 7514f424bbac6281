// The node runs this module too.

// The starter templates. Sheets name only columns that `cells.ts` can fill.

import type { EntityType } from '../../log/core.js';
import type { ColumnTitle } from './cells.js';

interface TemplateCard {
  readonly id: string;
  readonly label: string;
  /** The type of record that a document template creates, or that a sheet template lists. */
  readonly type: EntityType;
  readonly description: string;
}

interface DocumentTemplate extends TemplateCard {
  readonly kind: 'document';
  readonly body: string;
}

export interface SheetTemplate extends TemplateCard {
  readonly kind: 'sheet';
  readonly columns: readonly ColumnTitle[];
}

export type StarterTemplate = DocumentTemplate | SheetTemplate;

const MINUTES = `# Meeting minutes

Date:
Meeting / organization:
Chair:
Present (adult roles only):

## Agenda
1.${' '}
2.${' '}

## Discussion

## Decisions

## Action items
- [ ] Task — owner — due date

## Next meeting
`;

const AGENDA = `# Meeting agenda

Date:
Facilitator:

## Opening and previous actions

## Discussion items
1.${' '}
2.${' '}

## Decisions needed

## Follow-up
`;

const PROPOSAL = `# Project proposal

Prepared for:
Objective:

## Overview

## Deliverables

## Milestones

## Estimated costs

## Risks and dependencies

## Decision requested
`;

export const TEMPLATES: readonly StarterTemplate[] = [
  {
    id: 'minutes',
    label: 'Meeting minutes',
    kind: 'document',
    type: 'note',
    description: 'Agenda, attendees (adult roles only), decisions and actions',
    body: MINUTES,
  },
  {
    id: 'agenda',
    label: 'Meeting agenda',
    kind: 'document',
    type: 'note',
    description: 'Reusable agenda with priorities and follow-up',
    body: AGENDA,
  },
  {
    id: 'proposal',
    label: 'Project proposal',
    kind: 'document',
    type: 'note',
    description: 'Scope, objectives, milestones and costs',
    body: PROPOSAL,
  },
  {
    id: 'expense',
    label: 'Expense tracking sheet',
    kind: 'sheet',
    type: 'expense',
    description: 'Amount, quantity, receipt reference and responsible person',
    columns: [
      'Date',
      'Description',
      'Category',
      'Quantity',
      'Unit Cost (CAD)',
      'Total (CAD)',
      'Paid By',
      'Receipt Reference',
      'Status',
    ],
  },
  {
    id: 'budget',
    label: 'Budget planner',
    kind: 'sheet',
    type: 'expense',
    description: 'Projected versus actual spending by category',
    columns: [
      'Category',
      'Description',
      'Budget (CAD)',
      'Actual (CAD)',
      'Variance (CAD)',
      'Owner',
      'Status',
    ],
  },
  {
    id: 'shopping',
    label: 'Joint shopping list',
    kind: 'sheet',
    type: 'shopping',
    description: 'Items, assigned buyer, quantities and estimated cost',
    columns: [
      'Item',
      'Quantity',
      'Unit',
      'Estimated Unit Price (CAD)',
      'Estimated Total (CAD)',
      'Buyer',
      'Status',
    ],
  },
  {
    id: 'attendance',
    label: 'Volunteer shift planner',
    kind: 'sheet',
    type: 'task',
    description: 'Adult roles and volunteer coverage only',
    columns: ['Date', 'Activity', 'Adult Role', 'Assigned To', 'Shift', 'Status'],
  },
  {
    id: 'action',
    label: 'Action item register',
    kind: 'sheet',
    type: 'task',
    description: 'Meeting follow-ups and accountable owners',
    columns: ['Task', 'Owner', 'Due Date', 'Priority', 'Status', 'Comments'],
  },
];
