import type { CategoryRow } from '../row.js';

export const ADVENTURE_AND_SAFETY: readonly CategoryRow[] = [
  {
    title: 'Adventure Application Form',
    source: 'aaf',
    mode: 'official',
    note: 'Complete the current national form and send it to the Group Commissioner before the lead time ends. No adventure starts without the approval that its category needs.',
    owner: 'Compass',
  },
  {
    title: 'Adventure Application Form — worked example',
    source: 'aafSupport',
    mode: 'official',
    note: 'Shows how much detail reviewers expect. Never submit the example or copy its risk controls to another site.',
    owner: 'Compass',
  },
  {
    title: 'International Activity Application',
    source: 'international',
    mode: 'official',
    note: 'For travel outside Canada. Passport, insurance and medical details go only into the official application.',
    owner: 'Compass',
  },
  {
    title: 'Adventure approval preparation',
    source: 'aaf',
    headings:
      'Youth-led goal and program areas | Dates, meeting point, site and route | Scouter-in-Charge, Scouter team and youth numbers (no names) | Activity standards, certifications and permits that apply | Hazards, controls and turn-back conditions | Emergency response plan, first aiders and submission date',
    note: 'Collects the facts for the Adventure Application Form. It is not the application and approves nothing.',
    owner: 'Compass',
  },
  {
    title: 'Adventure classification and matrix review',
    source: 'aaf',
    headings:
      'Activity, duration and distance from the regular meeting place | Skill level and equipment the activity demands | Category under the current Adventure Standards, with the line relied on | Prohibited or specially regulated activities ruled out | Forms, training and lead time for this category | Questions for the Group Commissioner',
    note: 'A reasoned proposal only. The Group Commissioner decides the category, and the current standards override this sheet.',
    owner: 'Compass',
  },
  {
    title: 'Adventure transportation plan',
    source: 'policy',
    headings:
      'Who arranges travel: families, group or commercial carrier | Departure, stops, arrival and return times | Vehicles, seat belts and child restraints needed | Driver licence and liability insurance confirmed by an adult (no copies here) | Two-Scouter Rule on the road and during delays | Breakdown, weather and late-return contacts',
    note: 'Not a permission to drive youth. Keep licences, insurance papers and passenger lists out of this worksheet.',
    owner: 'Compass',
  },
  {
    title: 'International travel application support checklist',
    source: 'international',
    headings:
      'Destination, host organization and purpose | Approval level, lead time and submission date | Official travel advisories and entry rules checked, with date | Medical, cancellation and interruption insurance to obtain | Consent letters and travel documents each family must bring | Contact plan with the Group and the nearest Canadian mission',
    note: 'Not a travel permit or a letter of introduction. Passport numbers, consent letters and health details stay with families and the official application.',
    owner: 'Compass',
  },
  {
    title: 'Travel risk register',
    source: 'international',
    headings:
      'Leg of the journey and hazard | Who could be harmed, and how | Likelihood and severity before controls | Control, and the adult responsible for it | Trigger to change, delay or cancel | Remaining risk and review date',
    note: 'Supports the risk plan that goes with the official application and does not replace it. Record hazards, never personal conditions.',
    owner: 'Compass',
  },
  {
    title: 'Meeting space risk assessment',
    source: 'policy',
    headings:
      'Rooms, outdoor areas and hours used | Exits, alarms, extinguishers and muster point | Slips, trips, stored furniture and electrical hazards | Washrooms, sight lines and control of who enters | First-aid kit, AED and telephone coverage | Defects reported to the building partner, with follow-up date',
    note: 'Do it twice a year, and again when the space or its use changes. It does not certify the building as safe; stop using an area with an open serious hazard.',
    owner: 'Safeguard',
  },
  {
    title: 'Outdoor weekly site check',
    source: 'policy',
    headings:
      'Boundaries, meeting point and sight lines | Ground, water, traffic and overhead hazards | Weather, air quality and daylight at the time of the meeting | Wildlife, ticks and poisonous plants in season | Shelter, washroom and emergency vehicle access',
    note: 'Walk the site on the day itself. A clean check is not an adventure approval; further outings need the official form.',
    owner: 'Compass',
  },
  {
    title: 'Campsite and hall suitability review',
    source: 'camps',
    headings:
      'Capacity for separate youth and adult sleeping areas | Drinking water, washrooms and hygiene | Kitchen, food storage and wildlife precautions | Fire rules, exits and detectors | Road access, mobile signal and travel time to hospital | Owner contract, insurance request and cancellation terms',
    note: 'Not a booking or a site clearance. Contracts go through the association’s contract procedure before anyone signs.',
    owner: 'Compass',
  },
  {
    title: 'Winter sports and snow-trip review',
    source: 'policy',
    headings:
      'Activity, terrain and run difficulty | Helmets and other required equipment | Clothing layers, spare dry kit and warm-up shelter | Wind chill, ice thickness and avalanche information, with source | Supervision on the hill, buddy pairs and meeting times | Cold injury response and stop conditions',
    note: 'Not a clearance to go on ice or into avalanche terrain. The facility’s waivers are for parents and guardians alone to sign.',
    owner: 'Compass',
  },
  {
    title: 'Swimming and watercraft safety review',
    source: 'policy',
    headings:
      'Water body or pool, depth, current and temperature | Lifeguards or qualified aquatic supervisors, and their ratio | Swim test arrangements (keep results in the protected record) | Lifejackets or PFDs, and craft equipment required by Transport Canada | Buddy system, boundaries and recall signal | Rescue plan, weather limits and communications on the water',
    note: 'Not an aquatic approval. Use the current swimming and watercraft standards for ratios; individual swim results stay protected.',
    owner: 'Safeguard',
  },
  {
    title: 'Fire and camping tools safety inspection',
    source: 'policy',
    headings:
      'Fire ban status and permit, with time checked | Fire site, cleared ground, water and shovel | Knives, axes and saws: edge, handle and cover | Marked tool area and safe distance | Youth instruction and direct supervision arranged | Fire fully out and tools counted back in',
    note: 'Records equipment and site condition only. It does not qualify anyone to use a tool; check the current camping tools standard.',
    owner: 'Quartermaster',
  },
  {
    title: 'Adventure permission checklist — adult reviewer',
    source: 'consent',
    headings:
      'Consent form version that this adventure requires | Information sent to families: activity, risks, travel and costs | Deadline, and the adult who receives the signed forms | Count of forms received and outstanding (numbers only) | Secure carrying, access at the event and later disposal',
    note: 'Counts paperwork and is not consent. Signed forms and names stay with the authorized Scouter, outside shared Wovent.',
    owner: 'Safeguard',
  },
];
