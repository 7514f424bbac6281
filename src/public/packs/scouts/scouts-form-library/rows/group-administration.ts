import type { CategoryRow } from '../row.js';

export const GROUP_ADMINISTRATION: readonly CategoryRow[] = [
  {
    title: 'Group Committee meeting agenda',
    source: 'policy',
    headings:
      'Date, place, chair and note-taker | Approval of agenda and last minutes | Section reports: program, capacity and needs | Safety, screening and training summary in numbers | Treasurer’s report and spending decisions | Actions, next meeting and closed items',
    note: 'Discuss personal and disciplinary matters in a closed session with the official process; leave them off this agenda.',
  },
  {
    title: 'Group Committee meeting minutes',
    source: 'policy',
    headings:
      'Date, place and adult roles present | Conflicts of interest declared | Reports received | Motions, mover and result | Actions, adult role responsible and due date | Approval at the next meeting',
    note: 'Draft until the committee approves them. Record decisions, not debate, and no youth or screening information.',
  },
  {
    title: 'Section Scouter planning agenda',
    source: 'section',
    headings:
      'What youth leaders decided | Review of the last meetings | Next four weeks: program and roles | Ratio, first aid and equipment gaps | Support for new Scouters | Messages to families',
    note: 'Plans the team’s work. Talk about the needs of a single youth privately, and write it only in the protected record.',
    owner: 'Trailhead',
  },
  {
    title: 'Group decision and action register',
    source: 'policy',
    headings:
      'Decision or action, with date | Meeting or authority behind it | Adult role responsible | Due date and status | Evidence or document number on completion',
    note: 'An index of decisions. The approved minutes remain the record, and confidential decisions are not listed.',
  },
  {
    title: 'New Section start-up steps',
    source: 'registration',
    headings:
      'Demand: youth waiting by age group (numbers only) | Contact Scouter and second Scouter, both Active | Meeting place, night and agreement with the partner | Start-up equipment and budget | Section opened in MyScouts by the authorized adult | First eight weeks, mentor section and review',
    note: 'Not a charter or an approval. The Group Commissioner opens a section with the Council once its Scouters are Active.',
    owner: 'Compass',
  },
  {
    title: 'Parent and family feedback guide',
    source: 'parentFeedback',
    headings:
      'What we want to learn, and what we can change | Moments to ask: after camp, mid-year, when leaving | Three open questions | How answers are collected without names | Who reads them, and by when | What we tell families we changed',
    note: 'For opinions about the program. A complaint or safety concern leaves this process and goes to the official channel.',
    owner: 'Signal',
  },
  {
    title: 'Welcome Back from Summer message',
    source: 'registration',
    headings:
      'Greeting and a highlight of last year | First meeting: date, time and place | Renew in MyScouts and check health information there | What to wear and bring | How parents can help this fall | Adult contact role for questions',
    note: 'A draft for an adult to check and send through the approved channel. Ask families for no personal details by reply.',
    owner: 'Signal',
  },
  {
    title: 'Parent engagement and volunteer opportunities',
    source: 'parentFeedback',
    headings:
      'Small jobs: one hour, no youth contact | Event jobs, and the screening they need | Regular roles and their training | Skills we are looking for | How to say yes, and who answers | Thanks and follow-up',
    note: 'Offers no role by itself. Anyone who supervises youth or stays overnight completes the required screening first.',
    owner: 'Signal',
  },
  {
    title: 'Corra controlled document register',
    source: 'policy',
    headings:
      'Document number and title | Owner (adult role) and approver | Revision and effective date | Source and date last checked | Where the current copy is kept | Next review, or date withdrawn',
    note: 'Lists non-sensitive Group documents only. Official forms keep the association’s own version; link to them and never renumber them.',
  },
  {
    title: 'Corra revision and change request',
    source: 'policy',
    headings:
      'Document number and current revision | Change proposed, with the exact text | Reason and official source | Sections, forms or people affected | Decision by the named adult approver | New revision, notice and removal of old copies',
    note: 'A request changes nothing until a named adult approves it. National forms cannot be changed by the Group.',
  },
  {
    title: 'Local heritage walk historical stop script',
    source: 'section',
    headings:
      'Stop, address and safe place to stand | Story in two minutes | Sources: archive, museum or community member | Indigenous place names and history, with the community’s advice | Question or task for the youth | Walking time and crossing to the next stop',
    note: 'Check facts and permission to tell a story before use. The walk itself still needs its outing checks.',
    owner: 'Trailhead',
  },
  {
    title: 'Section family event planner',
    source: 'policy',
    headings:
      'Purpose, date and guests expected | Youth roles in hosting | Place, accessibility and parking | Food, allergen labels and costs | Supervision: who is responsible for which children | Program, set-up and clean-up',
    note: 'Not a hall booking or a permit. Ask about allergies in general and keep individual answers with the event lead.',
    owner: 'Trailhead',
  },
];
