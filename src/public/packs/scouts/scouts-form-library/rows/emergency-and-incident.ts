import type { CategoryRow } from '../row.js';

export const EMERGENCY_AND_INCIDENT: readonly CategoryRow[] = [
  {
    title: 'Emergency Response Plan — Junior Sections',
    source: 'erpJunior',
    mode: 'official',
    note: 'The official plan for Colony and Pack. Keep the completed copy where every Scouter on duty can reach it without a network.',
    owner: 'Safeguard',
  },
  {
    title: 'Emergency Response Plan — Senior Sections',
    source: 'erpSenior',
    mode: 'official',
    note: 'The official plan for Troop, Company and Crew. Youth help to write it; the Scouter-in-Charge stays responsible for it.',
    owner: 'Safeguard',
  },
  {
    title: 'Junior section ERP preparation checklist',
    source: 'erpJunior',
    headings:
      'Meeting place address and directions for emergency services | Scouter roles: lead, first aid, caller and youth supervision | Exits, muster point and head count method | Lockdown, shelter and severe weather steps in words young children follow | Release of youth to authorized adults only | First-aid kit, AED and nearest hospital',
    note: 'Prepares the official plan and is not one. Phone lists and medical details belong only in the official copy.',
    owner: 'Safeguard',
  },
  {
    title: 'Senior section ERP preparation checklist',
    source: 'erpSenior',
    headings:
      'Site, route and access points with coordinates | Scouter and youth leadership roles in an emergency | Lost person, injury and separated Patrol procedures | Communication without mobile coverage | Evacuation route, vehicle and travel time to care | Home contact and overdue time',
    note: 'Prepares the official plan and is not one. Remote trips need first aiders qualified as the current first aid standard says.',
    owner: 'Safeguard',
  },
  {
    title: 'Emergency drill planning and lessons learned',
    source: 'policy',
    headings:
      'Scenario and purpose of the drill | Date, place and building staff told beforehand | Roles, signal and accessible instructions | Time to clear and to finish the head count | What worked and what confused people | Changes to the plan, adult responsible and due date',
    note: 'Describe the drill, not the behaviour of a child. A real emergency is reported through the official channel instead.',
    owner: 'Safeguard',
  },
  {
    title: 'Emergency contact system readiness checklist',
    source: 'policy',
    headings:
      'Official system in which contacts are kept | Adults with current access, by role | Offline or printed copy for events, and its custodian | Test date and number of outdated entries | Return, shredding or deletion after the event',
    note: 'Tests that the system works and is not a contact list. Never enter a name, number or health detail here.',
    owner: 'Compass',
  },
  {
    title: 'First-aid kit inspection and restocking',
    source: 'firstAid',
    headings:
      'Kit, storage place and activity it is meant for | Contents against the current list for the group size | Expired, opened or damaged items | Gloves, barrier mask and AED pads | Items to buy, budget and buyer | Seal, inspection date and next check',
    note: 'An equipment record only. Treatment given to a person goes into the official first-aid or incident record.',
    owner: 'Quartermaster',
  },
  {
    title: 'Safety follow-up action register (non-personal)',
    source: 'policy',
    headings:
      'Hazard or procedure to improve | Corrective action | Adult role responsible | Due date and interim control | Evidence that the action worked',
    note: 'For hazards and equipment only. It is not an incident report, and nobody involved in an incident may be recognizable in it.',
    owner: 'Safeguard',
  },
  {
    title: 'Incident reporting — official channel',
    source: 'incidentHistorical',
    mode: 'restricted',
    note: 'After 911 and immediate care, report injuries and damage through the association’s current reporting system within its time limit. Never write an incident up in Wovent.',
    owner: 'Safeguard',
  },
  {
    title: 'Youth protection reporting',
    source: 'policy',
    mode: 'restricted',
    note: 'In immediate danger call 911. Report suspected or disclosed harm at once to child protection services or police, then to the association’s Safe Scouting team. Do not investigate, and record nothing here.',
    owner: 'Safeguard',
  },
  {
    title: 'First Aid Kit Usage Log — archived version',
    source: 'firstAid',
    mode: 'legacy',
    note: 'An archived form for reference. Ask which record of first aid is accepted now before anyone fills it in.',
    owner: 'Archive',
  },
  {
    title: 'Incident Report Form — historical version',
    source: 'incidentHistorical',
    mode: 'legacy',
    note: 'Kept to understand older reports. New incidents go through the association’s current reporting system.',
    owner: 'Archive',
  },
];
