import type { CategoryRow } from '../row.js';

export const MEMBERSHIP_AND_CONSENT: readonly CategoryRow[] = [
  {
    title: 'Youth membership registration',
    source: 'registration',
    mode: 'restricted',
    note: 'A parent or guardian registers the youth in MyScouts. Scouters do not collect registration details on paper or in Wovent.',
    owner: 'Roster',
  },
  {
    title: 'Annual youth membership renewal',
    source: 'registration',
    mode: 'restricted',
    note: 'Families renew in MyScouts and correct medical and contact details there while they do.',
    owner: 'Roster',
  },
  {
    title: 'Youth medical and emergency information',
    source: 'registration',
    mode: 'restricted',
    note: 'Parents and guardians keep it current in MyScouts. Only the Scouters responsible for the youth may see it, and it is never copied here.',
    owner: 'Safeguard',
  },
  {
    title: 'Parent or Guardian Consent Form',
    source: 'consent',
    mode: 'restricted',
    note: 'Parents and guardians sign the official form for the activities that require it. A message or a Wovent note is not consent.',
    owner: 'Safeguard',
  },
  {
    title: 'Photo and directory disclosure preferences',
    source: 'registration',
    mode: 'restricted',
    note: 'The family’s own choice, recorded in the official membership system. Check it there before a photo or a name is shared.',
    owner: 'Signal',
  },
  {
    title: 'Physical Fitness Form — non-members',
    source: 'fitness',
    mode: 'restricted',
    note: 'Health information of guests and helpers. It goes on paper or by the official channel to the Scouter-in-Charge and is destroyed as the rules require.',
    owner: 'Safeguard',
  },
  {
    title: 'Individual Release and Hold Harmless Agreement',
    source: 'holdIndividual',
    mode: 'restricted',
    note: 'A legal release for non-members. Use the unaltered official text; a minor’s parent or guardian signs, never a Scouter for them.',
    owner: 'Safeguard',
  },
  {
    title: 'Bring-a-friend non-member request',
    source: 'bringFriend',
    mode: 'restricted',
    note: 'Check the current guest limits and forms first. The guest’s family gives contact and health details directly to the Scouter-in-Charge.',
    owner: 'Roster',
  },
  {
    title: 'Section registration readiness',
    source: 'registration',
    headings:
      'Meeting day, time and place as shown in MyScouts | Section capacity that the Active Scouter team supports | Group fee and its effective dates | Contact Scouter and reply time for new families | Open house or information night | Opening date and items still to correct',
    note: 'Readies the section’s public details. Registrations, payments and waiting lists stay in MyScouts.',
    owner: 'Roster',
  },
  {
    title: 'Guardian communication permission checklist',
    source: 'conduct',
    headings:
      'Channels approved by the Group Commissioner | Purpose and audience of each channel | How guardians agree and withdraw | Second Scouter copied or present on every youth channel | Moderation, retention and closing of old channels',
    note: 'Plans channels and records no permissions. Adults and youth never exchange private one-to-one messages.',
    owner: 'Signal',
  },
  {
    title: 'Section waiting list capacity review',
    source: 'registration',
    headings:
      'Capacity, registered and waiting (numbers only) | Active Scouters and the ratio they allow | Space limits of the hall and at camp | Volunteers to recruit before places open | Options: second night, new section or nearby Group | Decision date and reply to families',
    note: 'Use totals only. Names and order of the waiting list stay in MyScouts, and this review offers no place.',
    owner: 'Roster',
  },
];
