// What the voice dialog has the page do: ask the manager, change the organization, make a report.

import { fieldsOf } from '../../common/fields.js';
import { itemsByType, type MaterializedRecord } from '../../log/core.js';
import { byId } from '../../ui/elements.js';
import type { AccountApi, Page } from '../../ui/page.js';
import type { PageModules } from '../modules.js';

const SWITCH_SYNCS = 4;
const SWITCH_PAUSE_MS = 250;

type Reply = Readonly<Record<string, unknown>>;

const isManager = ({ values }: MaterializedRecord): boolean =>
  values.managementRole === 'universal-ai-manager' || values.name === 'VESK';

function worklogOf(reply: Reply) {
  const { receipt, signature } = fieldsOf(reply.nodeSignedReceipt);
  return {
    organizationId: reply.organizationId,
    employeeId: reply.employeeId,
    employeeName: 'VESK',
    response: reply.response,
    model: reply.model,
    sourceHashes: reply.sourceHashes ?? [],
    citationStatus: reply.citationStatus,
    reviewState: 'pending',
    status: 'review-required',
    nodeReceipt: receipt,
    nodeReceiptSignature: signature,
    nodeSoftwareSigned: true,
    executionNodeSigned: true,
    hardwareAttested: false,
    nodeTaskId: reply.jobId,
    grantId: reply.grantId,
    requestedBy: reply.requestedBy ?? null,
    modelCpuOnly: true,
    externalActionsExecuted: false,
    origin: 'wovent-authenticated-vesk-voice-hud',
    createdAt: new Date().toISOString(),
  };
}

export function createVoiceCallbacks(
  page: Page,
  modules: PageModules,
  request: AccountApi['request'],
) {
  const isActive = (id: string): boolean => page.workspace()?.id === id;
  const employees = () => itemsByType(page.workspace()?.ops, 'ai-employee');

  async function verifiedReply(organizationId: string, employeeId: string, question: string) {
    const base = `/api/ai/orgs/${organizationId}`;
    const body = { employeeId, question, runTests: false };
    const reply = fieldsOf(await request(`${base}/execute`, 'POST', body));
    const { receipt, signature } = fieldsOf(reply.nodeSignedReceipt);
    const isSound =
      reply.ok === true &&
      reply.organizationId === organizationId &&
      reply.employeeId === employeeId &&
      reply.externalActionsExecuted === false &&
      reply.nodeSoftwareSigned === true &&
      Boolean(signature);
    if (!isSound) throw new Error('VESK signed organization response verification failed');
    const { valid, taskId, hardwareAttested } = fieldsOf(
      await request(`${base}/receipts/verify`, 'POST', { receipt, signature }),
    );
    if (valid !== true || taskId !== reply.jobId || hardwareAttested !== false) {
      throw new Error("VESK node's signed work audit was not verified");
    }
    return reply;
  }

  async function onAsk({ id }: { readonly id: string }, question: string): Promise<Reply> {
    const userId = page.account()?.user?.id;
    if (!userId) throw new Error('VESK requires an authenticated human identity');
    const isUnchanged = () => isActive(id) && page.account()?.user?.id === userId;
    if (isUnchanged()) await page.syncNow();
    if (!isUnchanged()) throw new Error('Active organization has changed');
    const manager = employees().find(isManager);
    if (!manager) {
      throw new Error(
        'VESK is not enrolled in this organization. Synchronize the organization records.',
      );
    }
    const reply = await verifiedReply(id, manager.id, question.trim());
    const workspace = page.workspace();
    if (!workspace || !isUnchanged()) {
      throw new Error('Reply arrived after organization switch; it was not stored');
    }
    const entityId = crypto.randomUUID();
    void page.append(workspace, { entityType: 'ai-worklog', entityId, patch: worklogOf(reply) });
    return reply;
  }

  async function switchOrganization(id: string): Promise<void> {
    if (!page.account()?.organizations.some((membership) => membership.id === id)) {
      throw new Error('Voice selection denied: not a registered member');
    }
    const selector = byId('workspaceSelect', HTMLSelectElement);
    selector.value = id;
    selector.dispatchEvent(new Event('change', { bubbles: true }));
    for (let attempt = 0; attempt < SWITCH_SYNCS; attempt += 1) {
      await page.syncNow();
      if (isActive(id) && employees().some(({ values }) => values.name === 'VESK')) return;
      await new Promise((resolve) => setTimeout(resolve, SWITCH_PAUSE_MS));
    }
  }

  async function onReport(): Promise<void> {
    if (!modules.has('reports')) throw new Error('VESK reporting module unavailable');
    page.setPage('reporting');
    await (await modules.load('reports')).generate('on-demand');
    page.setPage('reporting');
  }

  return { onAsk, switchOrganization, onReport };
}
