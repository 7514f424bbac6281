import type { CategoryRow } from '../row.js';

export const RECOGNITION_AND_OUTREACH: readonly CategoryRow[] = [
  {
    title: 'National award nomination form',
    source: 'recognition',
    mode: 'official',
    note: 'Nominate through the national form and keep the nomination confidential until the decision is announced.',
    owner: 'Badges',
  },
  {
    title: 'Volunteer recognition nomination draft',
    source: 'recognition',
    headings:
      'Award considered, and its criteria | What the volunteer did | Difference it made to youth or the Group | Dates, places and examples that can be verified | Supporters to ask | Nominator and submission date',
    note: 'Helps to write the nomination and is not one. Mention no youth by name and tell the nominee nothing.',
    owner: 'Badges',
  },
  {
    title: 'Long service certificate preparation',
    source: 'recognition',
    headings:
      'Milestone and service year checked in MyScouts | Gaps or earlier Groups to clarify | Certificate or pin, and how to obtain it | Spelling and preferred name confirmed privately | Presentation date and presenter',
    note: 'MyScouts holds the years of service. A certificate is printed only after an adult has checked them there.',
    owner: 'Badges',
  },
  {
    title: 'Thanks Button message preparation',
    source: 'recognition',
    headings:
      'What the volunteer did, in one sentence | When and where | Who benefited, in general terms | Quality or priority it showed | Your own words of thanks',
    note: 'The thanks counts once it is sent through the association’s Thanks Button. Do not mention youth or private matters.',
    owner: 'Badges',
  },
  {
    title: 'Community service project outreach',
    source: 'section',
    headings:
      'Need, and the partner who confirmed it | What the youth propose | Dates, place and number of helpers | What the partner provides: contact, tools and safety briefing | Risks and supervision | Reply wanted, and adult contact role',
    note: 'A letter for an adult to send. It promises no date or service until the activity is approved.',
    owner: 'Badges',
  },
  {
    title: 'Parent feedback sample questionnaire',
    source: 'parentFeedback',
    headings:
      'What does your child tell you about Scouts? | Which activity should we repeat? | Do you get the right information in time? | What makes taking part difficult? | How likely are you to recommend us, from 0 to 10, and why? | What is one thing we should change?',
    note: 'Keep answers anonymous and voluntary. A safety concern is reported through the official channel, not by questionnaire.',
    owner: 'Signal',
  },
  {
    title: 'Meeting or event parent update',
    source: 'section',
    headings:
      'What happens, in one sentence | Date, drop-off and pick-up | Place and parking | Clothing, food and equipment | Forms or payments due, and where to complete them | Change of plan: how and when you will hear',
    note: 'An adult checks and sends it. Use the approved channel, hide addresses from each other and attach no list of names.',
    owner: 'Signal',
  },
];
