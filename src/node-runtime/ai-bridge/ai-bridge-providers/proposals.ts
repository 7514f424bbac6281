// The three tools that a model may call. A call does nothing: it becomes a proposal for a person.

import type { ProposalKind, ProviderProposal } from '../../../public/ai-bridge/bridge-answers.js';
import { listOf } from '../../../public/common/fields.js';
import { is } from '../../../public/common/shapes.js';

const MOST_PROPOSALS = 4;

export const PROPOSAL_TOOLS: readonly {
  readonly name: string;
  readonly kind: ProposalKind;
  readonly description: string;
}[] = [
  {
    name: 'wovent_propose_document',
    kind: 'document',
    description:
      'Prepare a draft note/document for human review inside this Wovent organization. Do not claim it has been saved.',
  },
  {
    name: 'wovent_propose_task',
    kind: 'task',
    description: 'Prepare a task for user approval; do not claim it is assigned or executed.',
  },
  {
    name: 'wovent_propose_training',
    kind: 'training',
    description:
      'Prepare a proposed AI employee lesson for independent human review; do not claim any qualification.',
  },
];

export const TOOL_PARAMETERS = {
  type: 'object',
  additionalProperties: false,
  required: ['title', 'content'],
  properties: {
    title: { type: 'string', description: 'Concise title, at most 130 characters' },
    content: { type: 'string', description: 'Scoped, reviewable draft, at most 6000 characters' },
  },
};

const ToolCall = is.object({
  name: is.text(),
  arguments: is.object({ title: is.text({ max: 130 }), content: is.text({ max: 6000 }) }),
});

function proposalsOf(call: unknown): ProviderProposal[] {
  if (!ToolCall(call)) return [];
  const kind = PROPOSAL_TOOLS.find(({ name }) => name === call.name)?.kind;
  const title = call.arguments.title.trim();
  const content = call.arguments.content.trim();
  if (!kind || title.length < 3 || content.length < 12) return [];
  return [{ kind, title, content, executionState: 'proposal-needs-human-approval' }];
}

/** The first four usable ones of a list of tool calls, each a `name` and its `arguments`. */
export const validateAIProposals = (calls: unknown): ProviderProposal[] =>
  listOf(calls).flatMap(proposalsOf).slice(0, MOST_PROPOSALS);
