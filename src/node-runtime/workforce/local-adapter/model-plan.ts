// Lets the model choose and order the planner's options, one short question at a time, and writes its
// choice in the planner's own form. A small model that has to write the whole plan loses its way in it.

import { is, read } from '../../../public/common/shapes.js';
import { parseJson } from '../../../public/common/text.js';
import { AdapterFailure } from './failure.js';
import type { LanguageModel } from './runtime.js';

const CHOICE_TOKENS = 8;
const SYSTEM = 'You plan the work of an organization.';

/**
 * The purposes with which the objective is compared. A small model that is asked for a yes or a no
 * says the same of every task, but it can tell which of two purposes a task serves, best when the
 * objective comes second. Compared with the first of these, it often finds no task for an objective
 * that is everyday work itself. Then the second one is tried.
 */
const OTHER_PURPOSES = ['The daily work of the organization', 'Another goal'];
const [OTHER, OBJECTIVE] = ['A', 'B'];
const NONE = 'none';

const isPlanRequest = is.object({
  objective: is.text(),
  options: is.list(is.object({ assignmentId: is.text(), role: is.text(), summary: is.text() }), {
    min: 1,
  }),
});

/** The plan as bare JSON, or null when the model could not decide in time. */
export async function planWithModel(
  question: string,
  model: LanguageModel,
): Promise<string | null> {
  const invalid = () => new AdapterFailure('ValueError');
  const { objective, options } = read(isPlanRequest, parseJson(question), invalid);

  async function choose(prompt: string, choices: readonly string[]) {
    const order = { system: SYSTEM, prompt, choices, maxTokens: CHOICE_TOKENS };
    const { text } = await model.complete(order);
    return choices.find((choice) => choice === text);
  }

  const chosen: (typeof options)[number][] = [];
  for (const purpose of OTHER_PURPOSES) {
    for (const option of options) {
      const purposes = `${OTHER}: ${purpose}\n${OBJECTIVE}: ${objective}`;
      const prompt = `Task: ${option.summary}\n\nWhat is this task for?\n${purposes}`;
      const answer = await choose(prompt, [OTHER, OBJECTIVE]);
      if (!answer) return null;
      if (answer === OBJECTIVE) chosen.push(option);
    }
    if (chosen.length > 0) break;
  }

  // For each task, the one that must be finished before it. A dependency that would close a circle
  // is left out.
  const waits = new Map<string, string>();
  const awaits = (id: string | undefined, other: string): boolean =>
    id !== undefined && (id === other || awaits(waits.get(id), other));
  const rows = chosen.map(({ summary }, row) => `${row + 1}. ${summary}`).join('\n');
  for (const [row, { assignmentId, summary }] of chosen.entries()) {
    const others = chosen.flatMap((_, other) => (other === row ? [] : String(other + 1)));
    if (others.length === 0) break;
    const prompt = `Objective: ${objective}\nTasks:\n${rows}\n\nWhich task must be finished before "${summary}" can begin?`;
    const answer = await choose(prompt, [NONE, ...others]);
    if (!answer) return null;
    const earlier = chosen[Number(answer) - 1]?.assignmentId;
    if (earlier && !awaits(earlier, assignmentId)) waits.set(assignmentId, earlier);
  }

  const steps: { readonly assignmentId: string; readonly dependsOn: readonly string[] }[] = [];
  const add = (assignmentId: string): void => {
    if (steps.some((step) => step.assignmentId === assignmentId)) return;
    const earlier = waits.get(assignmentId);
    if (earlier) add(earlier);
    steps.push({ assignmentId, dependsOn: earlier ? [earlier] : [] });
  };
  for (const { assignmentId } of chosen) add(assignmentId);
  return JSON.stringify({ steps });
}
