import type { FieldKey } from './fields.js';

interface FormCategory {
  readonly category: string;
  readonly kind: string;
  /** Each template's title with its fields, in the order in which they are filled in. */
  readonly templates: Readonly<Record<string, readonly FieldKey[]>>;
}

// Stored forms name their template by an id made of its title, so a title is as fixed as its id.
export const FORM_CATEGORIES: readonly FormCategory[] = [
  {
    category: 'Family & home',
    kind: 'household',
    templates: {
      'Home maintenance request': ['name', 'location', 'details', 'priority', 'due', 'owner'],
      'Home inspection checklist': ['name', 'location', 'date', 'details', 'outcome'],
      'Family shopping request': ['name', 'quantity', 'cost', 'owner', 'status'],
      'Household budget request': ['name', 'amount', 'category', 'details', 'decision'],
      'Chore assignment': ['name', 'owner', 'due', 'frequency', 'status'],
      'Emergency contacts': ['name', 'contact', 'details'],
      'Home inventory': ['name', 'asset', 'quantity', 'location', 'notes'],
      'Repair quote comparison': ['name', 'description', 'cost', 'contact', 'decision'],
      'Family event planner': ['name', 'date', 'location', 'owner', 'cost'],
      'Meal planner': ['name', 'date', 'description', 'notes'],
      'Pet care schedule': ['name', 'owner', 'date', 'frequency', 'notes'],
      'Vehicle maintenance': ['name', 'date', 'description', 'cost', 'due'],
    },
  },
  {
    category: 'Nonprofit & Scouts',
    kind: 'volunteer',
    templates: {
      'Meeting minutes': ['name', 'date', 'owner', 'details', 'decision', 'outcome'],
      'Meeting agenda': ['name', 'date', 'owner', 'details'],
      'Volunteer shift request': ['name', 'date', 'shift', 'owner', 'status'],
      'Activity plan': ['name', 'start', 'end', 'location', 'details', 'cost', 'risk'],
      'Event risk assessment': ['name', 'date', 'location', 'risk', 'details', 'outcome'],
      'Equipment checkout': ['name', 'asset', 'quantity', 'owner', 'due', 'status'],
      'Supply purchase request': ['name', 'quantity', 'cost', 'owner', 'decision'],
      'Fundraiser budget': ['name', 'amount', 'cost', 'owner', 'status'],
      'Expense reimbursement': ['name', 'amount', 'date', 'category', 'owner', 'decision'],
      'Grant application tracker': ['name', 'start', 'due', 'amount', 'owner', 'status'],
      'Event debrief': ['name', 'date', 'details', 'outcome'],
      'Incident report (adult demo only)': ['name', 'date', 'location', 'details', 'outcome'],
      'Volunteer onboarding checklist': ['name', 'owner', 'details', 'status'],
      'Volunteer hours log': ['name', 'date', 'shift', 'owner', 'notes'],
      'Annual program plan': ['name', 'start', 'end', 'details', 'cost'],
      'Board resolution': ['name', 'date', 'details', 'decision', 'signature'],
    },
  },
  {
    category: 'Business & departments',
    kind: 'business',
    templates: {
      'Purchase requisition': ['name', 'quantity', 'cost', 'owner', 'decision'],
      'Employee task assignment': ['name', 'owner', 'due', 'priority', 'status'],
      'Client proposal': ['name', 'contact', 'details', 'cost', 'decision'],
      'Customer meeting minutes': ['name', 'date', 'contact', 'details', 'outcome'],
      'Project charter': ['name', 'start', 'end', 'owner', 'cost', 'details'],
      'Project status update': ['name', 'date', 'owner', 'status', 'risk', 'details'],
      'Expense claim': ['name', 'amount', 'category', 'date', 'owner', 'decision'],
      'Travel authorization': ['name', 'start', 'end', 'location', 'cost', 'decision'],
      'Supplier evaluation': ['name', 'contact', 'cost', 'risk', 'decision'],
      'Asset register': ['name', 'asset', 'quantity', 'location', 'owner'],
      'Inventory count': ['name', 'asset', 'quantity', 'location', 'date'],
      'Service request': ['name', 'contact', 'description', 'priority', 'due'],
      'Change request': ['name', 'description', 'cost', 'risk', 'decision'],
      'Maintenance work order': ['name', 'asset', 'location', 'priority', 'due'],
      'Training request': ['name', 'owner', 'start', 'cost', 'decision'],
      'Time-off request': ['name', 'owner', 'start', 'end', 'decision'],
      'Quality inspection': ['name', 'date', 'location', 'details', 'outcome'],
      'Safety hazard observation': ['name', 'location', 'date', 'risk', 'details'],
      'Contract review': ['name', 'contact', 'due', 'details', 'decision'],
      'Procurement approval': ['name', 'amount', 'category', 'owner', 'decision'],
      'Department budget': ['name', 'amount', 'category', 'owner', 'notes'],
      'Department performance report': ['name', 'date', 'owner', 'details', 'outcome'],
      'Executive decision record': ['name', 'date', 'details', 'decision', 'signature'],
      'Board meeting minutes': ['name', 'date', 'owner', 'details', 'decision'],
      'Policy acknowledgement': ['name', 'date', 'approved', 'signature'],
      'Risk register entry': ['name', 'risk', 'owner', 'details', 'priority'],
      'Audit finding': ['name', 'date', 'description', 'risk', 'owner', 'due'],
      'Vendor onboarding': ['name', 'contact', 'details', 'approved'],
      'Invoice review': ['name', 'amount', 'date', 'category', 'decision'],
      'Strategic objective': ['name', 'owner', 'start', 'end', 'details', 'status'],
    },
  },
  {
    category: 'Community & events',
    kind: 'community',
    templates: {
      'Community event request': ['name', 'date', 'location', 'owner', 'cost'],
      'Facility booking request': ['name', 'start', 'end', 'location', 'contact'],
      'Event volunteer roster': ['name', 'date', 'shift', 'owner'],
      'Donation pledge': ['name', 'amount', 'date', 'contact'],
      'Project proposal review': ['name', 'description', 'cost', 'decision'],
      'Resource reservation': ['name', 'asset', 'start', 'end', 'owner'],
      'Post-event feedback': ['name', 'date', 'details', 'outcome'],
      'Committee action register': ['name', 'owner', 'due', 'status', 'priority'],
    },
  },
];
