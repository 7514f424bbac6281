// The node runs this module too.

// What an AI employee has to learn: five modules, the same areas for every role.

import { textOrEmpty } from '../../common/fields.js';
import { deepFreeze } from '../../common/frozen.js';
import { cutText } from '../../common/text.js';
import { directoryPreset } from './lookup.js';

/** In the order in which a curriculum teaches them. */
export const TRAINING_AREAS = deepFreeze([
  {
    id: 'role-foundations',
    title: 'Role foundations',
    kind: 'core',
    description: 'Job-specific procedures, standards and applicable professional limitations',
  },
  {
    id: 'workflows',
    title: 'Professional workflows',
    kind: 'core',
    description: 'Planning, execution, quality checks and repeatable deliverable structure',
  },
  {
    id: 'organization',
    title: 'Organization orientation',
    kind: 'organization',
    description:
      'Learn approved company documents, terminology, team structures and work priorities',
  },
  {
    id: 'collaboration',
    title: 'Human and AI coordination',
    kind: 'organization',
    description: 'Assignments, handoffs, context minimization, peer review and escalation',
  },
  {
    id: 'assessment',
    title: 'Practical skill assessment',
    kind: 'evaluation',
    description: 'Demonstrate a source-grounded role task and pass a checked acceptance review',
  },
] as const);

export type TrainingAreaId = (typeof TRAINING_AREAS)[number]['id'];

/** A training plan, as the employee's record stores it. */
const curriculum = (objectives: Readonly<Record<TrainingAreaId, string>>, longest = Infinity) =>
  TRAINING_AREAS.map((area, position) => ({
    moduleId: area.id,
    sequence: position + 1,
    title: area.title,
    objective: cutText(objectives[area.id], longest),
    evidenceRequired:
      area.id === 'assessment'
        ? 'independent-reviewed-task-receipt'
        : 'approved-source-or-human-review',
    state: 'not-started',
  }));

export function createRoleCurriculum(id: string) {
  const profile = directoryPreset(id);
  if (!profile) throw new Error('Unknown professional role');
  const { mission, acceptance, template } = profile;
  return curriculum({
    'role-foundations': template.instructions,
    workflows: `${mission}; expected proof: ${acceptance}`,
    organization: `Read approved organization knowledge only: ${template.knowledgeScope}`,
    collaboration:
      'Prepare an explicit role-scoped task, assign an authorized reviewer, report evidence and ' +
      'blockers, and hand off a minimal-privilege result',
    assessment: acceptance,
  });
}

/** The curriculum of a role that the directory doesn't hold, from what its administrator typed. */
export function createCustomCurriculum(
  role?: unknown,
  instructions?: unknown,
  knowledgeScope?: unknown,
) {
  const name = cutText(textOrEmpty(role) || 'Custom specialist', 120);
  const charter = textOrEmpty(instructions);
  const sources = textOrEmpty(knowledgeScope) || 'Approved organizational sources';
  const objectives = {
    'role-foundations': `Define competent ${name} practice, operating constraints and expected deliverables: ${charter}`,
    workflows: `Provide organization-specific processes and verified examples for ${name}`,
    organization: `Learn approved organization facts and source boundaries: ${sources}`,
    collaboration: 'Demonstrate task coordination and human-reviewed work handoffs',
    assessment: `Complete an independent evaluated ${name} assignment with source and execution evidence`,
  };
  return curriculum(objectives, 1800);
}
