// What a club, a shop and a family might teach an employee, and a request that asks about it.

import type { ReasoningRequest } from '../../node-runtime/workforce/reasoning.js';

export const TAUGHT = {
  club: {
    'Boat care':
      'Rinse every boat with fresh water after an outing and dry it with a chamois. Loose riggers are reported in the damage book by the door. Oars hang on the wall rack with their blades up.',
    'Safety on the water':
      'Juniors wear a life jacket at all times. Nobody rows after dark without a white bow light. When the river gauge shows more than 1.4 metres, all outings are cancelled.',
    'Membership fees':
      'The annual fee is $240 for adults and $120 for students. It is due on 31 March. Members who join after August pay half.',
    'Boathouse keys':
      'Keys are issued by the secretary against a deposit of $20. The last person to leave locks both doors and sets the alarm.',
  },
  shop: {
    'Returns and refunds':
      'Customers can return unused goods within 30 days with a receipt. Sale items can only be exchanged. Refunds go back to the card that was used to pay.',
    'Opening and closing':
      'The shop opens at 9 from Monday to Saturday and stays closed on Sunday. At closing, count the till twice and leave a float of $150. Cash above the float goes into the safe.',
    Deliveries:
      'Deliveries arrive on Tuesday mornings at the back door. Check each box against the packing slip before signing. Photograph damaged boxes and email the supplier the same day.',
  },
  family: {
    'Our dog Biscuit':
      'Biscuit gets one cup of kibble at seven and another at six. He must never have grapes or chocolate. His vet is Dr. Okafor on Mill Street.',
    'School week':
      'The school bus leaves at 7:50 from the corner. Mia has swimming on Wednesday and needs her goggles. Homework comes before screens.',
    'Rubbish and recycling':
      'Rubbish is collected on Thursday. Recycling goes out every second Monday. Batteries are taken to the depot.',
  },
} as const;

export function requestAbout(
  lessons: Readonly<Record<string, string>>,
  question: string,
  more: Partial<ReasoningRequest> = {},
): ReasoningRequest {
  const organizationId = 'organization';
  return {
    organizationId,
    organizationName: 'Example',
    employeeId: 'employee',
    kind: 'organizational_assistant',
    question,
    evidence: Object.entries(lessons).map(([title, content]) => ({
      organizationId,
      id: title,
      title,
      content,
      approved: true,
    })),
    roleStandards: [],
    legalStandards: [],
    ...more,
  };
}

/** The planner's request, with the assignments "first" and "second" on offer. */
export function planRequest(): ReasoningRequest {
  const options = ['first', 'second'].map((assignmentId) => ({
    assignmentId,
    role: 'Steward',
    summary: `Do the ${assignmentId} thing`,
  }));
  const question = JSON.stringify({ objective: 'Get ready for the regatta', options });
  return requestAbout({}, question, { kind: 'workforce_manager' });
}
