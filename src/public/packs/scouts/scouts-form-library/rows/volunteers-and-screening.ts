import type { CategoryRow } from '../row.js';

export const VOLUNTEERS_AND_SCREENING: readonly CategoryRow[] = [
  {
    title: 'Volunteer registration',
    source: 'volunteer',
    mode: 'restricted',
    note: 'Applicants register themselves in MyScouts. Nobody serves with youth before every screening step is complete and the role is Active.',
    owner: 'Roster',
  },
  {
    title: 'Police Record Check and Vulnerable Sector submission',
    source: 'prc',
    mode: 'restricted',
    note: 'The volunteer sends the result straight to the association. Groups keep no copy, scan or photo of it.',
    owner: 'Training',
  },
  {
    title: 'Volunteer reference verification',
    source: 'volunteer',
    mode: 'restricted',
    note: 'References are checked by the association’s own process. Answers are confidential and are not discussed or filed here.',
    owner: 'Training',
  },
  {
    title: 'Annual Code of Conduct acknowledgement',
    source: 'conduct',
    mode: 'restricted',
    note: 'Each volunteer reads and accepts the current Code personally in MyScouts. A list of ticks in Wovent does not count.',
    owner: 'Safeguard',
  },
  {
    title: 'Volunteer Active and screening status checklist',
    source: 'active',
    headings:
      'Roles reviewed in MyScouts, and the date | Number of volunteers Active, Pending and not renewed | Types of steps outstanding, without names | Reminders sent privately by the Commissioner | Staffing effect until the steps are complete',
    note: 'A summary in numbers. MyScouts is the only proof of status; check results and reasons stay confidential.',
    owner: 'Roster',
  },
  {
    title: 'New volunteer welcome and registration steps',
    source: 'volunteer',
    headings:
      'Role description and time expected | Registration in MyScouts and who helps with it | Interview, references, record check and Code of Conduct explained | First courses and where to find them | Support Scouter and first visits once permitted | Thirty-day check-in',
    note: 'Explains the steps and gives no clearance. The Commissioner confirms the Active role before any duty with youth.',
    owner: 'Training',
  },
  {
    title: 'Volunteer recruitment conversation guide',
    source: 'volunteer',
    headings:
      'The role we need filled, and why | People or places to approach, by skill | Opening question about their interests | Honest picture of time, training and screening | Support the Group gives | Next step, and thanks whatever the answer',
    note: 'Not the screening interview, which two trained interviewers hold with the official guide. Do not keep notes about the person here.',
    owner: 'Signal',
  },
  {
    title: 'Volunteer shift and two-Scouter staffing planner',
    source: 'policy',
    headings:
      'Meeting or event, with expected youth numbers | Scouter-in-Charge and second Active Scouter | Further Scouters for the current section ratio | First aider on duty | Replacements on call, and latest time to confirm | Decision if the minimum is not met: move, join another section or cancel',
    note: 'A plan does not prove compliance. Check Active status in MyScouts; parents, guests and AI employees never count as Scouters.',
    owner: 'Roster',
  },
  {
    title: 'Scouter skills development day plan',
    source: 'path',
    headings:
      'Skills Scouters asked for | Sessions, facilitators and practice time | Indoor and outdoor space and equipment | Safety plan for practical sessions | Feedback, and next step for each Scouter | Training records to enter in MyScouts afterwards',
    note: 'Local practice grants no certification. Only recognized courses count towards first aid or other required qualifications.',
    owner: 'Training',
  },
  {
    title: 'Scouting Fundamentals course reminder',
    source: 'active',
    headings:
      'Courses now required before a volunteer serves | Where to sign in, and time to set aside | Help for volunteers without a computer | Date by which the Commissioner checks completion',
    note: 'A friendly reminder text. Completion counts only once MyScouts shows it.',
    owner: 'Training',
  },
  {
    title: 'Wood Badge I for The Canadian Path course reminder',
    source: 'path',
    headings:
      'Version of the course for the volunteer’s role | Deadline for staying Active | Sessions to do alone, and sessions to do with a Support Scouter | Practice at a coming meeting | Recognition once complete',
    note: 'Check the current course list and deadline at the source. This reminder is not a training record.',
    owner: 'Training',
  },
];
