// One signed execution: an employee answers on the node, and only an answer that the local model made
// and the node's verified receipt covers is recorded, as a worklog that waits for review.

import { fieldsOf, listOf } from '../../common/fields.js';
import { cutText, textOf } from '../../common/text.js';
import { executeSigned, type SignedReply, type Task, type Waiting } from '../signed-execution.js';
import { withAdvice, withReason } from '../why-not-asked.js';
import type { OpenDialog } from '../workbench/dialog-frame.js';
import { withId } from '../workbench/roster.js';
import type { Workbench } from '../workbench.js';

const LEFT = 'Organization changed during execution; result not stored';

const MADE_ELSEWHERE =
  'A model service or an outside provider has written this answer, so it can’t be shown here. Assign the work to an AI employee, and order it under “Scheduled AI work”: that answer is kept for your review.';

function requireLocalAndSigned(reply: SignedReply): void {
  const isLocal =
    reply.ok === true &&
    reply.externalActionsExecuted === false &&
    reply.modelCpuOnly === true &&
    reply.verifiedTenantBoundary === true;
  if (!isLocal) {
    const why = reply.modelCpuOnly === false ? `. ${MADE_ELSEWHERE}` : '';
    throw new Error(`Unverified local model response${why}`);
  }
  const { receipt, signature } = fieldsOf(reply.nodeSignedReceipt);
  if (!reply.executionNodeSigned || reply.nodeSoftwareSigned !== true || !receipt || !signature) {
    throw new Error('Unsigned VESK node work was rejected');
  }
}

const companyLeads = (references: unknown) =>
  listOf(references)
    .slice(0, 3)
    .map(fieldsOf)
    .map(({ title, sourcePath, sourceSha256 }) => ({
      title: cutText(textOf(title), 140),
      sourcePath: cutText(textOf(sourcePath), 500),
      sourceSha256: cutText(textOf(sourceSha256), 64),
      documentStatus: 'source-reference-not-legally-verified',
    }));

function worklogOf(reply: SignedReply, isMaker: boolean) {
  const { receipt, signature } = fieldsOf(reply.nodeSignedReceipt);
  const hasLeads = isMaker && reply.employeeName === 'VESK';
  return {
    organizationId: reply.organizationId,
    employeeId: reply.employeeId,
    employeeName: reply.employeeName,
    assignmentId: reply.assignmentId ?? '',
    status: 'review-required',
    reviewState: 'pending',
    question: textOf(reply.question),
    response: cutText(textOf(reply.response), 2200),
    citationStatus: reply.citationStatus,
    model: reply.model,
    sourceHashes: reply.sourceHashes ?? [],
    executionReceipt: reply.executionReceipt ?? null,
    krtCompanyReferences: hasLeads ? companyLeads(reply.krtCompanyReferences) : [],
    mode: reply.mode ?? 'explicit-owner-node',
    origin: 'authenticated-local-vesk-node',
    completedAt: reply.completedAt,
    modelCpuOnly: true,
    externalActionsExecuted: false,
    executionNodeSigned: true,
    nodeSoftwareSigned: true,
    hardwareAttested: false,
    nodeReceipt: receipt,
    nodeReceiptSignature: signature,
    nodeFingerprint: fieldsOf(receipt).nodeFingerprint ?? '',
    nodeTaskId: reply.jobId ?? '',
    grantId: reply.grantId ?? '',
    requestedBy: reply.requestedBy ?? null,
  };
}

export function createExecution(panel: Workbench) {
  let running = false;
  let verifiedId = '';

  async function askAndRecord(
    dialog: OpenDialog,
    task: Task,
    onBusy: Waiting['onBusy'],
  ): Promise<void> {
    await panel.catchUp();
    if (!dialog.isAtHome()) throw new Error(LEFT);
    const { request } = panel;
    const organizationId = dialog.organization.id;
    const { employeeId } = task;
    const reply = await withReason(request, { organizationId, employeeId }, () =>
      executeSigned({
        request,
        organizationId,
        task,
        check(answer) {
          if (!dialog.isAtHome()) throw new Error(LEFT);
          requireLocalAndSigned(answer);
        },
        unverified: 'VESK work receipt was not verified against the node audit',
        waiting: { isWanted: () => dialog.isShown() && dialog.isAtHome(), onBusy },
      }),
    );
    if (!dialog.isAtHome() || reply.organizationId !== dialog.organization.id) {
      throw new Error('VESK tenant receipt belongs to another organization');
    }
    if (!withId(panel.roster().employees, reply.employeeId)) {
      throw new Error('Unknown employee result');
    }
    verifiedId = panel.id();
    await panel.save(
      dialog,
      ['ai-worklog', verifiedId, worklogOf(reply, panel.isMaker())],
      'Real VESK work receipt saved into encrypted Wovent synchronization',
    );
  }

  return {
    async execute(dialog: OpenDialog, task: Task, onBusy?: Waiting['onBusy']): Promise<void> {
      if (running) throw new Error('VESK is already processing a task in this window');
      panel.requireManager('Only the organization owner or administrator can execute AI jobs');
      running = true;
      try {
        await withAdvice(() => askAndRecord(dialog, task, onBusy));
      } finally {
        running = false;
      }
    },
    /**
     * The id of the receipt that this window verified last. About any other, it knows only what the
     * record says.
     */
    verified: (): string => verifiedId,
  };
}

export type Execution = ReturnType<typeof createExecution>;
