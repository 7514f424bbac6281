import type { CategoryRow } from '../row.js';

export const PROPERTY_AND_EQUIPMENT: readonly CategoryRow[] = [
  {
    title: 'Organizational Hold Harmless and Indemnity Agreement',
    source: 'holdOrganization',
    mode: 'restricted',
    note: 'A contract with another organization. Only people authorized by the association’s contract procedure may sign; Scouters never sign for the Group.',
    owner: 'Quartermaster',
  },
  {
    title: 'Scouts property camp booking inquiry',
    source: 'camps',
    headings:
      'Camp and dates, with a second choice | Section, youth and adults (numbers only) | Buildings, tent sites and activities wanted | Accessibility, water and power needs | Questions on fees, deposit and cancellation | Adult contact role and answer needed by',
    note: 'An inquiry reserves nothing. Book through the camp’s own system after the adventure is approved.',
    owner: 'Compass',
  },
  {
    title: 'Third-party use of Scout property checklist',
    source: 'holdOrganization',
    headings:
      'Organization, purpose and dates | Areas, equipment and services asked for | Insurance certificate and agreement requested | Safety rules, capacity and emergency information given | Separation from youth activities on the same site | Authority that decides, fees and condition check',
    note: 'Grants no use of the property. Agreements and insurance certificates are handled and kept by the authorized property contact.',
    owner: 'Quartermaster',
  },
  {
    title: 'Group camping inventory issue and return',
    source: 'policy',
    headings:
      'Item number, description and quantity | Condition when issued | Section, event and return date | Adult role that received it | Condition and count on return | Drying, repair or replacement',
    note: 'Tracks equipment, not people. Damaged safety equipment is tagged and locked away until a competent adult releases it.',
    owner: 'Quartermaster',
  },
  {
    title: 'Camping trip packing and readiness checklist',
    source: 'aaf',
    headings:
      'Season, nights and lowest temperature expected | Personal clothing and sleeping kit | Shelter, kitchen and water treatment | First aid, lights, navigation and communications | Safety papers the Scouter-in-Charge carries | Shake-down check, loans and load list',
    note: 'A packing aid, not a safety clearance. Medication is handed over as the official health procedure says and is not listed here.',
    owner: 'Quartermaster',
  },
  {
    title: 'Fuel stove and camp tools inspection',
    source: 'policy',
    headings:
      'Stove or lantern model and fuel type | Hoses, seals, valves and leak test outdoors | Fuel containers: label, cap and storage away from heat | Axes, saws and knives: edge, handle and cover | Items removed from use | Inspector (adult role) and next date',
    note: 'Follow the maker’s instructions. Passing the check allows no youth to use a stove or tool without training and supervision.',
    owner: 'Quartermaster',
  },
  {
    title: 'Scouts meeting hall equipment maintenance',
    source: 'policy',
    headings:
      'Equipment and where it is kept | Cleaning or check, and how often | Defect found, and photo without people | Out of service since, and interim solution | Repair by the Group or the building partner',
    note: 'Electrical, gas and fire protection work is for qualified trades. Report building hazards to the partner at once.',
    owner: 'Quartermaster',
  },
  {
    title: 'Site accessibility and inclusive participation review',
    source: 'camps',
    headings:
      'Arrival, parking and path surface | Doors, steps, washrooms and sleeping places | Signs, lighting, sound and quiet space | Activities, and adapted equipment available | Emergency alarms and evacuation for everyone | Barriers to remove, and what to tell families beforehand',
    note: 'Describes the site, never a person. Families discuss individual needs privately with the Scouter-in-Charge.',
    owner: 'Compass',
  },
];
