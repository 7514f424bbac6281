// The node runs this module too.

// What an organization teaches its AI employees, and how far along each of them is.

import { fieldsOf, listOf, textOrEmpty } from '../../common/fields.js';
import { TRAINING_AREAS } from './curriculum.js';

export const TRAINING_KINDS = [
  'lesson',
  'worked-example',
  'process',
  'correction',
  'document-reference',
  'evaluation',
] as const;

/** How many modules of an employee's plan have approved teaching behind them. */
export function trainingProgress(
  employee: { readonly id: string; readonly trainingPlan?: unknown },
  trainingRecords: readonly { readonly values: Readonly<Record<string, unknown>> }[] = [],
) {
  const plan = listOf(employee.trainingPlan);
  const approved = new Set<unknown>(
    trainingRecords
      .filter(
        ({ values }) => values.employeeId === employee.id && values.reviewState === 'approved',
      )
      .map(({ values }) => values.moduleId)
      .filter((moduleId) => typeof moduleId === 'string'),
  );
  const approvedModules = plan.filter((entry) => approved.has(fieldsOf(entry).moduleId)).length;
  return {
    approvedModules,
    totalModules: plan.length,
    status:
      plan.length === 0
        ? 'not-initialized'
        : approvedModules === plan.length
          ? 'curriculum-evidence-reviewed'
          : 'curriculum-in-progress',
    // Reviewed teaching says nothing about what the model can do.
    modelCompetenceVerified: false,
  };
}

/** Checks what an administrator typed; the message of the first rule that it breaks is thrown. */
export function validateTrainingSubmission(input: unknown) {
  const typed = fieldsOf(input);
  const title = textOrEmpty(typed.title).trim();
  const content = textOrEmpty(typed.content).trim();
  const sourceRef = textOrEmpty(typed.sourceRef).trim();
  const kind = TRAINING_KINDS.find((known) => known === (typed.kind ?? 'lesson'));
  const area = TRAINING_AREAS.find((known) => known.id === typed.moduleId);

  if (title === '' || title.length > 160) {
    throw new Error('Provide a training title (maximum 160 characters)');
  }
  if (!kind) throw new Error('Invalid training material type');
  if (content.length < 12 || content.length > 12_000) {
    throw new Error('Provide 12-12,000 characters of training guidance');
  }
  if (sourceRef.length > 1200) throw new Error('Training source reference is too long');
  if (!area) throw new Error('Select an existing training module');
  return {
    title,
    kind,
    content,
    sourceRef,
    moduleId: area.id,
    reviewState: 'pending',
    provenance: 'human-submitted',
    modelWeightsUpdated: false,
  };
}
