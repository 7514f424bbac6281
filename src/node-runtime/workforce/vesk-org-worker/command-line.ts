// Has the manager or the engineer answer once, from a terminal on the owner's machine. It may run
// beside a node. It signs nothing, and its worklog says so.

import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import {
  isFeatureOrganization,
  MAKER_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { cutText, textOf } from '../../../public/common/text.js';
import { itemsByType, type MaterializedRecord } from '../../../public/log/core.js';
import { programFolders, SHELL_NAME } from '../../common/desktop-folders.js';
import { INSTALLATION_ROOT } from '../../common/installation.js';
import { createQueueLock } from '../../common/queue-lock.js';
import { type Environment, readSetting } from '../../common/settings.js';
import { assertNoPendingOrgKeyRotations } from '../../workspace/key-rotation/pending.js';
import {
  createOrganizationLoader,
  type LoadedOrganization,
} from '../../workspace/organization-loader.js';
import { createRoomWriter, type RoomWriter } from '../../workspace/room-writer.js';
import { createWorkspaceRooms, WORKLOG_BACKUP } from '../../workspace/workspace-rooms.js';
import { activeEmployee, assignmentOf } from '../employees.js';
import type { Features, GuardAnswer } from '../features.js';
import { runSoftwareTests, type TestRunReceipt } from '../fixed-test-run.js';
import { runPinnedVESK } from '../local-model.js';
import { resultDigest } from '../node-authority.js';
import {
  LONGEST_ANSWER,
  LONGEST_QUESTION,
  type ReasoningModel,
  type ReasoningReceipt,
} from '../reasoning.js';
import { fitRequest, prepareRequest } from './request.js';

/**
 * The data folder: the one in the settings, else the desktop program's if there is one, else that
 * of `npm start`.
 */
export function findDataRoot(environment: Environment = process.env): string {
  const configured = readSetting('COLLAB_DATA_DIR', environment);
  if (configured) return resolve(configured);
  const desktop = programFolders(SHELL_NAME, environment).dataRoot;
  return existsSync(desktop) ? desktop : resolve(INSTALLATION_ROOT, '..', 'data');
}

export function findEmployee({ ops }: LoadedOrganization, name: string): MaterializedRecord {
  const [employee, ...others] = itemsByType(ops, 'ai-employee').filter(
    ({ values }) =>
      typeof values.name === 'string' && values.name.toLowerCase() === name.toLowerCase(),
  );
  if (!employee || others.length > 0) throw new Error('Exactly one matching employee is required');
  return employee;
}

/** Appends the worklog, but only to the very room from which the answer was made. */
export function recordWorkResult(
  writeToRoom: RoomWriter,
  organization: LoadedOrganization,
  employee: MaterializedRecord,
  assignmentId: string,
  receipt: ReasoningReceipt & { readonly executionReceipt: TestRunReceipt | null },
) {
  const { orgId, identity } = organization;
  const assigned = assignmentOf(organization, employee.id, assignmentId)?.values.description;
  const order = {
    organizationId: orgId,
    actor: `vesk-scoped-node:${employee.id}`,
    conflict: 'Workspace changed during receipt preparation',
    backupSuffix: `${WORKLOG_BACKUP}${Date.now()}`,
  };
  return writeToRoom(order, (current) => {
    if (current.identity !== identity) {
      throw new Error('Concurrent workspace change detected; refusing silent overwrite');
    }
    const worklogId = randomUUID();
    const patch = {
      organizationId: orgId,
      employeeId: employee.id,
      employeeName: employee.values.name,
      assignmentId,
      status: receipt.error ? 'failed' : 'review-required',
      question: cutText(textOf(assigned), LONGEST_QUESTION),
      response: cutText(receipt.answer, LONGEST_ANSWER),
      citationStatus: receipt.citationStatus || 'not-evaluated',
      sourceHashes: receipt.sourceHashes ?? [],
      model: receipt.model || 'none',
      executionReceipt: receipt.executionReceipt,
      signedNodeAuthorization: false,
      createdAt: new Date().toISOString(),
      resultsSha256: resultDigest(receipt),
    };
    return {
      changes: [{ entityType: 'ai-worklog', entityId: worklogId, patch }],
      answer: { worklogId, encrypted: true, orgId },
    };
  });
}

function readArguments(args: readonly string[]) {
  const valueOf = (flag: string): string | undefined =>
    args.includes(flag) ? args[args.indexOf(flag) + 1] : undefined;
  const [organizationId, agent] = [valueOf('--org'), valueOf('--employee')];
  if (!isUuidInAnyCase(organizationId) || (agent !== 'VESK' && agent !== 'Orvan')) {
    throw new Error('Explicit enrolled organization and employee are required');
  }
  const assignmentId = valueOf('--assignment') || null;
  const records = args.includes('--record');
  if (records && !assignmentId) {
    throw new Error('Only an explicit task can produce a persisted worklog');
  }
  const [question, runsTests] = [valueOf('--question'), args.includes('--software-test')];
  return { organizationId, agent, assignmentId, question, records, runsTests };
}

export interface CommandLineOptions {
  readonly model?: ReasoningModel;
  readonly testRunner?: () => Promise<TestRunReceipt>;
  readonly features: Features;
  readonly guardAnswer: GuardAnswer;
}

/** What the program does; `vesk-org-worker.ts` assembles it. */
export async function answerOnce(
  args: readonly string[],
  root: string,
  options: CommandLineOptions,
) {
  const { model = runPinnedVESK, testRunner = runSoftwareTests, features, guardAnswer } = options;
  const { organizationId, agent, assignmentId, question, records, runsTests } = readArguments(args);
  // A key change, or its undoing, would replace the room and take the worklog with it.
  const beforeReplacing = () => assertNoPendingOrgKeyRotations(root);
  const rooms = createWorkspaceRooms(root, { beforeReplacing });
  const loadOrganization = createOrganizationLoader({ root, rooms });
  const organization = await loadOrganization(organizationId);
  const employee = findEmployee(organization, agent);
  if (!activeEmployee(organization, employee.id)) throw new Error('Agent has been revoked');
  const assignment = assignmentOf(organization, employee.id, assignmentId);
  if (assignmentId && !assignment) {
    throw new Error('Assigned task is not present for this employee in this organization');
  }
  const text = assignment ? assignment.values.description : question;
  if (typeof text !== 'string' || text.length < 10) {
    throw new Error('Provide a real task or question');
  }

  const request = fitRequest(
    prepareRequest(organization, employee, { text, assignmentId }, features),
  );
  const receipt = guardAnswer(request, await model(request), features);
  const isMaker = isFeatureOrganization(features.maker ?? MAKER_ORGANIZATION, organization.org);
  if (runsTests && !(agent === 'Orvan' && isMaker && assignment)) {
    throw new Error("Software tests require KRT's assigned engineer Orvan");
  }
  const softwareTests = runsTests ? await testRunner() : null;

  const writeToRoom = createRoomWriter({ rooms, loadOrganization, withLock: createQueueLock() });
  const recorded = { ...receipt, executionReceipt: softwareTests };
  return {
    organization: organization.org.name,
    organizationId,
    agent,
    employeeId: employee.id,
    assignmentId,
    veskResult: {
      answer: receipt.answer,
      citationStatus: receipt.citationStatus,
      sourceHashes: receipt.sourceHashes,
      model: receipt.model,
      cpuOnly: receipt.cpuOnly,
      externalActionExecuted: receipt.externalActionExecuted,
      seconds: receipt.seconds,
    },
    softwareTests,
    ...(records &&
      assignment && {
        receipt: await recordWorkResult(
          writeToRoom,
          organization,
          employee,
          assignment.id,
          recorded,
        ),
      }),
  };
}
