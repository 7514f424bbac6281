import type { CategoryRow } from '../row.js';

export const YOUTH_PROGRAMS: readonly CategoryRow[] = [
  {
    title: 'Beaver Scout weekly meeting plan',
    source: 'section',
    headings:
      'Theme chosen with the Beavers, and program area | Gathering activity and opening ceremony | Active game, with a quieter choice | Lodge activity: story, craft or discovery, with materials | Sharing circle: what did we like, what did we learn? | Closing ceremony and safe release to authorized adults',
    note: 'Short activities, many changes of pace. Attendance, allergies and pick-up lists stay in the protected records.',
    owner: 'Willow',
  },
  {
    title: 'Beaver Scout outdoor program plan',
    source: 'section',
    headings:
      'Place to explore, and what the Beavers want to find | Outdoor Adventure Skills to try | Clothing, snack, water and washroom stops | Boundaries, buddies and whistle signal | Lodge helpers and supervision near water or roads | Shorter route, shelter and review on the way home',
    note: 'Not an adventure approval. Outings away from the regular place need the category check and form that apply.',
    owner: 'Willow',
  },
  {
    title: 'Cub Scout weekly meeting plan',
    source: 'section',
    headings:
      'Adventure this meeting belongs to, and program area | Gathering activity, opening and Grand Howl | Game or challenge by Lair | Skill or project, with youth leaders and materials | Howlers’ Council: decisions for coming weeks | Review, closing and tidy-up',
    note: 'The Cubs choose, Scouters help them to prepare. Keep progress notes about single youth in the approved tracking system.',
    owner: 'Cedar',
  },
  {
    title: 'Cub Scout outdoor program plan',
    source: 'section',
    headings:
      'Adventure the Pack chose | Outdoor Adventure Skills to practise beforehand | Route or site, with jobs for each Lair | Food, packing list and loan equipment | Hazards the Cubs named, and our controls | Review questions for the next meeting',
    note: 'Not an adventure approval. Submit the official application in time for camps and higher-risk activities.',
    owner: 'Cedar',
  },
  {
    title: 'Scout Troop weekly meeting plan',
    source: 'section',
    headings:
      'Troop goal and Patrol responsible for the program | Opening and inspection of equipment | Patrol time: planning, corners or projects | Skill session led by youth, with a Scouter as coach | Challenge between Patrols | Review, closing and Troop Leadership Team notes',
    note: 'Patrol Leaders run the meeting. Discipline, health and family matters never go into the plan.',
    owner: 'Summit',
  },
  {
    title: 'Scout Troop outdoor program plan',
    source: 'section',
    headings:
      'Expedition goal set by the Patrols | Route, campsite and turn-around time | Skills and training trips still needed | Patrol menus, stoves and group gear | Risk plan written with the youth | Leave No Trace commitments and review',
    note: 'Not an adventure approval. The Scouter-in-Charge submits the official application and emergency plan.',
    owner: 'Summit',
  },
  {
    title: 'Venturer Scout activity planner',
    source: 'section',
    headings:
      'Idea, and the Company members who lead it | Personal goals it serves | Budget, bookings and who may sign contracts | Skills, certifications and mentors needed | Risk plan and Scouter support agreed | Decision by the Company, dates and review',
    note: 'The Company plans, an adult signs. The activity is neither approved nor booked until the official steps are done.',
    owner: 'Voyager',
  },
  {
    title: 'Rover Scout service planner',
    source: 'section',
    headings:
      'Community need, and who told us about it | Partner organization and its contact role | Work the Crew can do well, and its limits | Tools, protective equipment and training | Screening needed where youth take part | Result for the community, and what comes next',
    note: 'Not a partnership agreement. Rovers who work with youth complete the screening that the role requires.',
    owner: 'Waypoint',
  },
  {
    title: 'SPICES program balance worksheet',
    source: 'section',
    headings:
      'Adventures of this cycle | Social and physical growth they offer | Intellectual and character growth they offer | Emotional and spiritual growth they offer | Dimension we neglected, in the youth’s own view | Idea that restores the balance',
    note: 'Looks at the program, not at a child. Do not rate or describe any youth’s development here.',
    owner: 'Trailhead',
  },
  {
    title: 'Outdoor Adventure Skills practice planner',
    source: 'section',
    headings:
      'Skill and stage the section will practise | Competencies to show, in youth language | Youth instructor and qualified adult support | Place, equipment and safety limits | First real adventure that uses it',
    note: 'Plans practice only. Stages earned by a youth are recorded in the approved tracking system, and no stage replaces a required certification.',
    owner: 'Badges',
  },
  {
    title: 'Personal Achievement Badge planning sheet',
    source: 'section',
    headings:
      'Badge area and what makes it interesting | Three or more goals that stretch the youth | Plan: steps, helpers and materials | Do: what will show the effort | Review: questions for the talk with a Scouter',
    note: 'Hand it out blank. The youth’s finished plan belongs to them and their Scouter, not to shared Wovent.',
    owner: 'Badges',
  },
  {
    title: 'Program Quality Assessment preparation',
    source: 'ongoing',
    headings:
      'Season under review | Goals the section had set | Youth-led and Plan-Do-Review: examples | Adventure and SPICES: examples | Improvement goals for the next season | Adult who enters the result in MyScouts',
    note: 'Gather the youth’s views first. The assessment itself is entered in MyScouts; this sheet does not submit it.',
    owner: 'Trailhead',
  },
  {
    title: 'Investiture ceremony plan',
    source: 'section',
    headings:
      'Place, date and families invited | Words of the Promise and the choice each member has | Roles for youth leaders, Scouters and family | Neckers, badges and flags to prepare | Photo permissions checked in the official record | Order of the ceremony and welcome afterwards',
    note: 'Invest only members whose registration is complete. Keep the list of names out of the shared plan.',
    owner: 'Trailhead',
  },
  {
    title: 'Eight-week program challenge',
    source: 'ongoing',
    headings:
      'Challenge and the story that ties it together | Weeks 1–2: discover and choose | Weeks 3–4: learn the skills | Weeks 5–6: prepare and test | Week 7: the adventure | Week 8: review, celebrate and tell families',
    note: 'A frame for youth choices. Approve the adventure in week 7 early: its lead time may begin before week 4.',
    owner: 'Trailhead',
  },
  {
    title: 'Seasonal multiweek youth program plan',
    source: 'ongoing',
    headings:
      'Season, number of meetings and holidays | Adventures the youth voted for | Program areas covered, and the gap to fill | Outdoor meetings and one weekend adventure | Youth leader and Scouter for each week | Review date and carry-over ideas',
    note: 'A planning aid. Each adventure still needs its own category check, approval and emergency plan.',
    owner: 'Trailhead',
  },
  {
    title: 'Junior Section Code of Conduct workshop',
    source: 'conduct',
    headings:
      'Opening game about fairness | What helps us feel safe and welcome? | Promises in the children’s own words and pictures | Who to tell when something feels wrong | Poster for the meeting place, and when we look at it again',
    note: 'A class agreement for Colony or Pack, not the official Code. A worry told by a child goes to the reporting channel at once, never onto the poster.',
    owner: 'Willow',
  },
  {
    title: 'Senior Section Code of Conduct workshop',
    source: 'conduct',
    headings:
      'Cases from camp, travel and group chats | Rights and responsibilities the youth agree on | Online conduct, photos and consent | Respect in mixed teams, tents and relationships | Fair steps when the agreement is broken | Where to get help, inside and outside Scouting',
    note: 'Use invented cases only. The agreement adds to the official Code and does not replace it or its reporting duties.',
    owner: 'Trailhead',
  },
  {
    title: 'Youth-led Plan Do Review reflection',
    source: 'section',
    headings:
      'Plan: what did we set out to do? | Do: what really happened? | Review: what are we proud of? | What would we change next time? | What did we learn about working together? | Next adventure this leads to',
    note: 'Write down what the group says, without names. Personal reflections stay with the youth.',
    owner: 'Trailhead',
  },
  {
    title: 'Section annual programming calendar',
    source: 'ongoing',
    headings:
      'Fall: welcome, investitures and first camp | Winter: outdoor skills and community | Spring: big adventure and moving up | Summer: camps and family events | Group, Council and school dates to avoid | Application, booking and budget deadlines',
    note: 'Dates are proposals until halls, camps and adventures are confirmed in the official process.',
    owner: 'Trailhead',
  },
  {
    title: 'Inclusive section meeting adaptation checklist',
    source: 'section',
    headings:
      'Activity and the result that matters | Arrival, noise, light and quiet space | Instructions: spoken, shown and written | Movement, reach and equipment choices | Team roles that let everyone contribute | Feedback asked of youth and families, in general terms',
    note: 'Plan for everyone; name no diagnosis or person. Individual support plans are agreed with the family and kept protected.',
    owner: 'Trailhead',
  },
];
