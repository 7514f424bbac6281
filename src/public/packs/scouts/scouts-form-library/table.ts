// The library's table, in the order in which the page shows it.

import { CATEGORIES, type CategoryRow, type ScoutsFormCategory } from './row.js';
import { ADVENTURE_AND_SAFETY } from './rows/adventure-and-safety.js';
import { EMERGENCY_AND_INCIDENT } from './rows/emergency-and-incident.js';
import { FINANCE_AND_FUNDRAISING } from './rows/finance-and-fundraising.js';
import { GROUP_ADMINISTRATION } from './rows/group-administration.js';
import { MEMBERSHIP_AND_CONSENT } from './rows/membership-and-consent.js';
import { PROPERTY_AND_EQUIPMENT } from './rows/property-and-equipment.js';
import { RECOGNITION_AND_OUTREACH } from './rows/recognition-and-outreach.js';
import { VOLUNTEERS_AND_SCREENING } from './rows/volunteers-and-screening.js';
import { YOUTH_PROGRAMS } from './rows/youth-programs.js';

const BY_CATEGORY: Readonly<Record<ScoutsFormCategory, readonly CategoryRow[]>> = {
  'Adventure & safety': ADVENTURE_AND_SAFETY,
  'Emergency & incident': EMERGENCY_AND_INCIDENT,
  'Membership & consent': MEMBERSHIP_AND_CONSENT,
  'Volunteers & screening': VOLUNTEERS_AND_SCREENING,
  'Youth programs': YOUTH_PROGRAMS,
  'Group administration': GROUP_ADMINISTRATION,
  'Finance & fundraising': FINANCE_AND_FUNDRAISING,
  'Recognition & outreach': RECOGNITION_AND_OUTREACH,
  'Property & equipment': PROPERTY_AND_EQUIPMENT,
};

export const TABLE = CATEGORIES.map((category) => ({ category, rows: BY_CATEGORY[category] }));
