// What a member keeps of a model's work. Every record says where it came from and awaits a review.

import { isWriter } from '../../common/roles.js';
import { sha256Of } from '../../common/sha256.js';
import { cutText } from '../../common/text.js';
import { getRecord, itemsByType, type MaterializedRecord } from '../../log/core.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { questionAbout } from '../../ui/told-apart.js';
import { isActive, MANAGER_ROLE } from '../../workforce/named-employees.js';
import { ProposalKind, type ProviderProposal } from '../bridge-answers.js';
import { EMPLOYEE_FIELD, fieldOf } from './entries.js';
import { type Acting, combinedDraftOf } from './state.js';

const LONGEST_TITLE = 120;
const LONGEST_CONTENT = 6000;
const UNVERIFIED = { reviewState: 'pending', generatedByExternalAI: true } as const;

/** So much of each answer stands in the combined draft of several. */
const LONGEST_SHARE = 2000;

// These end what is kept of answers that aren't whole, since its reviewer no longer sees them.
const CUT_OFF = '\n\n[The AI service’s answer was cut off here.]';
const SHORTENED = '\n\n[At least one of these answers is only the beginning.]';

/** As much of a text as a record holds, with a mark if anything is missing. */
function contentOf(text: string, isCutOff: boolean, mark: string): string {
  if (!isCutOff && text.length <= LONGEST_CONTENT) return text;
  return cutText(text, LONGEST_CONTENT - mark.length) + mark;
}

/** The employees who can be given a lesson. */
export const learnersOf = ({ ops }: LocalWorkspace): readonly MaterializedRecord[] =>
  itemsByType(ops, 'ai-employee').filter(
    (employee) => employee.values.managementRole !== MANAGER_ROLE && isActive(employee),
  );

/** Commits a note and hands it to document control. When that fails, the note stays. */
async function saveControlledNote(
  { workspace, commit, documentControl, notify }: Acting,
  values: Readonly<Record<string, unknown>>,
  texts: { readonly missing: string; readonly saved: string },
): Promise<void> {
  const id = crypto.randomUUID();
  // Not awaited yet: document control stores into whichever organization is active when it is called.
  const onDisk = commit('note', id, values);
  const note = getRecord(workspace.ops, 'note', id);
  if (!note) throw new Error(texts.missing);
  await documentControl.saveRecord('note', note);
  if (await onDisk) notify(texts.saved);
}

async function lessonOf({ workspace, user }: Acting, content: string) {
  const employeeId = fieldOf(EMPLOYEE_FIELD)?.value ?? '';
  if (!learnersOf(workspace).some(({ id }) => id === employeeId)) {
    throw new Error('Select an active AI employee to review this lesson');
  }
  return {
    content,
    employeeId,
    scopeOrganizationId: workspace.id,
    kind: 'lesson',
    sourceSha256: await sha256Of(content),
    submittedBy: user.id,
    provenance: 'External AI proposal — not independently verified',
  };
}

/** Saves a proposal from the last receipt. Without one, it saves the receipt's whole text. */
export async function save(acting: Acting, kind: unknown, proposal?: ProviderProposal) {
  const { state, workspace, user, role, commit, notify } = acting;
  const { receipt } = state;
  if (receipt?.organizationId !== workspace.id || !isWriter(role)) {
    throw new Error('Current organization editing permission is required');
  }
  if (!ProposalKind(kind)) throw new Error('Unsupported Wovent tool');
  if (proposal && proposal.kind !== kind) throw new Error('Proposed tool type has changed');
  const title = cutText(proposal?.title ?? `External AI ${kind} proposal`, LONGEST_TITLE);
  const source = (proposal?.content ?? receipt.text).trim();
  if (source.length < 12) throw new Error('No usable content to save');
  const content = contentOf(source, !proposal && receipt.textIsCutOff, CUT_OFF);
  const own =
    kind === 'training'
      ? await lessonOf(acting, content)
      : { body: content, status: 'open', owner: user.displayName };

  const question = `Save this ${kind} as an unverified human-review draft in ${acting.organizationName}? No AI qualification or automatic execution will occur.`;
  // Whoever was changed last comes first in the list, and may just have become the chosen one.
  const learner =
    'employeeId' in own &&
    document.querySelector(`#${EMPLOYEE_FIELD} [value="${CSS.escape(own.employeeId)}"]`)
      ?.textContent;
  if (!confirm(learner ? questionAbout(question, learner) : question)) return;
  if (!acting.isCurrent()) throw new Error('Identity or organization changed; cancelled');
  const values = {
    title,
    ...own,
    sourceProvider: receipt.provider,
    bridgeReceiptId: receipt.receiptId,
    sourceOutputSha256: receipt.outputSha256,
    ...UNVERIFIED,
  };
  if (kind === 'document') {
    await saveControlledNote(acting, values, {
      missing: 'Document draft note was not saved',
      saved: 'Draft stored in Document Control for Corra review',
    });
  } else if (await commit(kind === 'task' ? 'task' : 'ai-training', crypto.randomUUID(), values)) {
    notify(
      kind === 'task'
        ? 'Review task saved to this organization'
        : 'Proposed lesson queued for organization training review',
    );
  }
}

export async function saveProposal(acting: Acting, index: string, kind: unknown): Promise<void> {
  const proposal = acting.state.receipt?.proposals[Number(index)];
  if (!proposal) throw new Error('Proposed action unavailable');
  await save(acting, kind, proposal);
}

export async function saveCombinedDraft(acting: Acting): Promise<void> {
  const { state, workspace, user, role } = acting;
  const { coordination } = state;
  const draft = combinedDraftOf(coordination);
  const isOwn =
    coordination?.organizationId === workspace.id && coordination.requestedBy === user.id;
  if (!isOwn || !isWriter(role) || !draft) {
    throw new Error('Verified VESK draft and current organization editor required');
  }
  const question =
    'Save the combined AI draft to Document Control for Corra and human review? This will NOT approve it.';
  if (!confirm(question)) return;
  if (!acting.isCurrent()) throw new Error('Organization changed before the draft could be saved');
  const isShortened = coordination.providers.some(
    ({ text, textIsCutOff }) => textIsCutOff || text.length > LONGEST_SHARE,
  );
  const values = {
    title: 'VESK coordinated research — Corra review pending',
    body: contentOf(draft, isShortened, SHORTENED),
    owner: user.displayName,
    status: 'open',
    ...UNVERIFIED,
    corraReviewRequired: true,
    sourceProviders: coordination.providers.map(({ provider }) => provider).join(', '),
    sourceReceipts: coordination.providers.map(({ receiptId }) => receiptId).join(', '),
    veskCoordinationId: coordination.coordinationId,
  };
  await saveControlledNote(acting, values, {
    missing: 'The Corra review draft was not saved',
    saved: 'VESK coordinated draft saved to Document Control; Corra and human review are pending',
  });
}
