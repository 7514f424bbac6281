import type { CategoryRow } from '../row.js';

export const FINANCE_AND_FUNDRAISING: readonly CategoryRow[] = [
  {
    title: 'National Group financial request and direct deposit',
    source: 'finance',
    mode: 'restricted',
    note: 'Authorized signing officers send banking details through the association’s protected process. No account number or void cheque enters Wovent.',
    owner: 'Ledger',
  },
  {
    title: 'Group Section finance planning worksheet',
    source: 'finance',
    headings:
      'Section, fiscal year and youth numbers planned for | Income: Group support, fees and fundraising | Program, camp and training costs | Equipment and badges | Help for families who cannot pay, as one total | Result, reserve and question for the Treasurer',
    note: 'A proposal for the Group budget. It authorizes no spending, and requests for financial help stay confidential.',
    owner: 'Ledger',
  },
  {
    title: 'Section adventure event budget',
    source: 'finance',
    headings:
      'Event, nights and number of people | Fixed costs: site, transport and insurance | Costs per person: food, activities and badges | Deposits, due dates and cancellation terms | Fee per youth, Group support and contingency | Approval by the Group Committee',
    note: 'An estimate. Book and collect money only after the adventure and the budget are approved.',
    owner: 'Ledger',
  },
  {
    title: 'Expense reimbursement preparation',
    source: 'finance',
    headings:
      'Purchase, date and purpose | Budget line and prior approval | Amount before tax, tax and total | Receipt reference | Adult role that bought it, and a second approver',
    note: 'Not a payment. Two signing authorities approve the claim, nobody approves their own, and banking details stay out.',
    owner: 'Ledger',
  },
  {
    title: 'Group Fee change approval checklist',
    source: 'finance',
    headings:
      'Current fee, proposed fee and date | Costs the fee has to cover | Effect on families, and help available | Other income considered first | Committee decision and notice to families | Fee entered in MyScouts and checked by a second adult',
    note: 'The fee is unchanged until the committee decides and MyScouts shows it. It comes on top of the national fee.',
    owner: 'Ledger',
  },
  {
    title: 'Fundraiser campaign proposal',
    source: 'finance',
    headings:
      'Purpose of the money, and target | Method, dates and places | Rules: association policy, permits, lottery and food licences | Youth roles, supervision and safety at doors or roads | Costs, cash handling and two-person counts | Thanks and report to supporters',
    note: 'Wait for the approval that the fundraising policy asks for. The Group cannot promise tax receipts in the association’s name.',
    owner: 'Ledger',
  },
  {
    title: 'Grant application preparation tracker',
    source: 'finance',
    headings:
      'Funder, program and deadline | Why our project fits its criteria | Budget, our share and quotes | Documents needed, and who may sign | Submission and decision | Spending limits, report date and recognition of the funder',
    note: 'Tracks preparation. Check who may apply and sign as a registered charity before anything is submitted.',
    owner: 'Ledger',
  },
  {
    title: 'Annual budget versus actual register',
    source: 'finance',
    headings:
      'Budget line | Approved budget | Actual to date | Difference and its cause | Forecast to 31 August, the fiscal year end, and decision needed',
    note: 'A management view, not the annual financial statement. Reconcile with the bank each month before relying on it.',
    owner: 'Ledger',
  },
  {
    title: 'Fundraiser inventory and order preparation',
    source: 'finance',
    headings:
      'Product, supplier and unit cost | Stock on hand, counted by two adults | Orders expected and quantity to order | Storage, best-before dates and allergens | Given out, sold and returned | Money expected and money deposited',
    note: 'Places no order. Track stock by section, not by child, and keep customers’ addresses out.',
    owner: 'Ledger',
  },
];
