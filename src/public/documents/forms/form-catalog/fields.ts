// The node runs this module too.

// The fields that form templates are made of. A field means the same in every template that lists it.

type FieldType = 'text' | 'textarea' | 'number' | 'date' | 'email' | 'select' | 'checkbox';

export interface FormField {
  /** Filled forms keep their values under this id. */
  readonly id: string;
  readonly label: string;
  readonly type: FieldType;
  readonly required: boolean;
  /** What a "select" offers, in order. */
  readonly options: readonly string[];
}

// Stored forms name their fields by ids made of the labels, so a label is as fixed as its id.
const field = (label: string, type: FieldType, options: readonly string[] = []): FormField => ({
  id: label.toLowerCase().replace(/[^a-z0-9]+/g, '_'),
  label,
  type,
  required: false,
  options,
});

export const FIELDS = {
  name: { ...field('Name', 'text'), required: true },
  date: field('Date', 'date'),
  owner: field('Responsible person', 'text'),
  details: field('Details', 'textarea'),
  status: field('Status', 'select', ['Draft', 'Open', 'In progress', 'Completed', 'Cancelled']),
  amount: field('Amount CAD', 'number'),
  category: field('Category', 'text'),
  decision: field('Decision', 'select', ['Pending', 'Approved', 'Declined', 'Requires changes']),
  notes: field('Notes', 'textarea'),
  location: field('Location', 'text'),
  due: field('Due date', 'date'),
  quantity: field('Quantity', 'number'),
  contact: field('Contact email', 'email'),
  approved: field('Approved', 'checkbox'),
  priority: field('Priority', 'select', ['Low', 'Normal', 'High', 'Urgent']),
  signature: field('Signed by', 'text'),
  start: field('Start date', 'date'),
  end: field('End date', 'date'),
  cost: field('Estimated cost CAD', 'number'),
  outcome: field('Outcome', 'textarea'),
  description: field('Description', 'textarea'),
  asset: field('Asset number', 'text'),
  shift: field('Shift', 'text'),
  frequency: field('Frequency', 'select', ['Once', 'Weekly', 'Monthly', 'Annually']),
  risk: field('Risk level', 'select', ['Low', 'Medium', 'High', 'Critical']),
} as const satisfies Readonly<Record<string, FormField>>;

export type FieldKey = keyof typeof FIELDS;
