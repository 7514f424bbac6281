// What owners and admins do with the mesh: list, enrol, revoke and dispatch.

import { randomBytes, randomUUID } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { is } from '../../../public/common/shapes.js';
import { cutText, messageOf, textOf } from '../../../public/common/text.js';
import { sha256Hex } from '../../common/digests.js';
import { isOwnOrigin } from '../../common/http.js';
import { amend } from '../../common/journal-file.js';
import { demand, refusal } from '../../common/refusal.js';
import { DAY_MS, isoTime } from '../../common/time.js';
import { requireAdministrator } from '../../workforce/administrator.js';
import { activeEmployee } from '../../workforce/employees.js';
import { requireReadWords } from '../../workforce/ordered-words.js';
import { LONGEST_QUESTION, LONGEST_REQUEST } from '../../workforce/reasoning.js';
import {
  exportPublic,
  INVALID_KEY,
  jobContext,
  publicKey,
  sealForWorker,
  WRONG_KEY_TYPE,
  workerFingerprint,
} from '../mesh-crypto.js';
import { findAssignedWork } from './assigned-work.js';
import type { Collaborators } from './collaborators.js';
import { chooseNode } from './node-choice.js';
import {
  CAPABILITY,
  interrupt,
  isOpen,
  jobMetadata,
  type MeshJob,
  type MeshNode,
  metadata,
} from './registry.js';

const ENROLMENT_MS = 7 * DAY_MS;
const ACTIVATION_MS = 900_000;
const DUE_WITHIN = { min: -30_000, max: 7 * DAY_MS };
const MOST_JOBS = 5000;
const DISPATCHABLE_STATES = new Set(['awaiting-executor', 'approved', 'queued']);
const NO_ADMINISTRATOR = 'Verified organization administrator required';

const isEnrolment = is.exact({
  employeeId: isUuidInAnyCase,
  label: is.anything,
  signingPublicKey: is.anything,
  encryptionPublicKey: is.anything,
  capabilities: is.list(is.oneOf(CAPABILITY), { min: 1, max: 1 }),
});
const isDispatch = is.exact({
  employeeId: isUuidInAnyCase,
  assignmentId: isUuidInAnyCase,
  nodeId: (value): value is string => value === 'auto' || isUuidInAnyCase(value),
  dueAt: is.anything,
  /** The digest of the assignment's words, as whoever dispatches it has read them. */
  wordsSha256: is.anything,
});

interface OwnerCall {
  readonly req: Pick<IncomingMessage, 'headers'>;
  readonly organizationId: string;
}
type WithInput = OwnerCall & { readonly input: unknown };

/** People paste these keys, so a swapped or cut one is their mistake and no fault of the node. */
function pastedKey(text: unknown, type: 'ed25519' | 'x25519'): string {
  try {
    return exportPublic(publicKey(text, type));
  } catch (error) {
    throw refusal(400, messageOf(error) === WRONG_KEY_TYPE ? WRONG_KEY_TYPE : INVALID_KEY);
  }
}

const cleanLabel = (label: unknown): string =>
  cutText(textOf(label), 120).replace(/[^ -\u{10ffff}]|[<>]/gu, '') || 'Private compute worker';

export function createOwnerOperations(mesh: Collaborators) {
  const { registry, clock } = mesh;

  async function admit({ req, organizationId }: OwnerCall, leastRole: 'owner' | 'admin') {
    demand(isUuidInAnyCase, organizationId, 400, 'Invalid organization');
    const principal = await mesh.authorize(req, organizationId);
    requireAdministrator(principal, organizationId, NO_ADMINISTRATOR);
    if (leastRole === 'owner' && principal.organizationRole !== 'owner') {
      throw refusal(403, NO_ADMINISTRATOR);
    }
    if (!isOwnOrigin(req)) throw refusal(403, 'Origin denied');
    return principal;
  }

  async function list(call: OwnerCall) {
    await admit(call, 'admin');
    const { nodes, jobs } = await registry.read();
    const isOurs = ({ organizationId }: MeshNode | MeshJob) =>
      organizationId === call.organizationId;
    return {
      nodes: nodes.filter(isOurs).map(metadata),
      jobs: jobs.filter(isOurs).map(jobMetadata),
      remoteHardwareAttested: false,
      voiceWorkersEnrolled: false,
      externalActionsAuthorized: false,
    };
  }

  async function enroll(call: WithInput) {
    const { organizationId } = call;
    const owner = await admit(call, 'owner');
    const input = demand(isEnrolment, call.input, 400, 'Invalid worker enrollment');
    const signingPublicKey = pastedKey(input.signingPublicKey, 'ed25519');
    const encryptionPublicKey = pastedKey(input.encryptionPublicKey, 'x25519');
    if (!activeEmployee(await mesh.load(organizationId), input.employeeId)) {
      throw refusal(403, 'Worker must be assigned to an enrolled organization employee');
    }
    const fingerprint = workerFingerprint(signingPublicKey);
    return registry.change(({ nodes }) => {
      const isTwin = (node: MeshNode): boolean =>
        node.organizationId === organizationId &&
        node.fingerprint === fingerprint &&
        node.status !== 'revoked';
      if (nodes.some(isTwin)) throw refusal(409, 'Duplicate active or pending worker identity');
      const now = clock();
      const challenge = randomBytes(24).toString('base64url');
      const node: MeshNode = {
        id: randomUUID(),
        organizationId,
        employeeId: input.employeeId,
        label: cleanLabel(input.label),
        capabilities: [CAPABILITY],
        fingerprint,
        signingPublicKey,
        encryptionPublicKey,
        invitedBy: owner.userId,
        status: 'pending',
        challenge,
        inviteExpiresAt: now + ACTIVATION_MS,
        expiresAt: now + ENROLMENT_MS,
        createdAt: isoTime(now),
        nonces: [],
      };
      nodes.push(node);
      const activationDeadline = isoTime(node.inviteExpiresAt);
      return { node: metadata(node), challenge, activationDeadline, gateway: mesh.gateway || null };
    });
  }

  async function revoke(call: OwnerCall & { readonly nodeId: string }) {
    const { organizationId, nodeId } = call;
    await admit(call, 'owner');
    return registry.change(({ nodes, jobs }) => {
      const node = nodes.find((one) => one.id === nodeId && one.organizationId === organizationId);
      if (!node) throw refusal(404, 'Unknown registered node');
      const revokedAt = isoTime(clock());
      for (const job of jobs.filter((one) => one.nodeId === nodeId && isOpen(one))) {
        interrupt(jobs, job, 'Node revoked; reapproval required', revokedAt);
      }
      return {
        node: metadata(amend(nodes, node, { status: 'revoked', challenge: null, revokedAt })),
      };
    });
  }

  function dueTime(dueAt: unknown): number {
    const now = clock();
    const due = dueAt ? Date.parse(textOf(dueAt)) : now;
    demand(
      is.number(DUE_WITHIN),
      due - now,
      400,
      'Worker task must be scheduled within seven days',
    );
    return due;
  }

  async function submit(call: WithInput) {
    const { organizationId } = call;
    const requester = await admit(call, 'admin');
    const input = demand(isDispatch, call.input, 400, 'Invalid worker job request');
    const due = dueTime(input.dueAt);
    const { employeeId, assignmentId } = input;
    const what = { organizationId, employeeId, assignmentId };
    const work = await findAssignedWork(mesh, what);
    if (!work || !DISPATCHABLE_STATES.has(work.state)) {
      throw refusal(403, 'Employee and approved assignment must match the organization');
    }
    requireReadWords(sha256Hex(work.text), input.wordsSha256);
    const isBounded = is.text({ min: 10, max: LONGEST_QUESTION });
    demand(isBounded, work.text, 400, 'Assignment is missing a bounded description');
    const { request, digest } = work.prepare(requester);
    if (JSON.stringify(request).length > LONGEST_REQUEST) {
      throw refusal(413, 'Evidence context too large');
    }

    return registry.change((draft) => {
      const { jobs } = draft;
      const now = clock();
      const node = chooseNode(draft, { ...what, nodeId: input.nodeId }, now);
      if (!node) {
        throw refusal(503, 'Worker is not activated, healthy, or authorized for this employee');
      }
      if (jobs.length >= MOST_JOBS) {
        throw refusal(507, 'Wovent worker queue storage requires an administrator archive');
      }
      const isSame = (job: MeshJob) =>
        job.organizationId === organizationId && job.assignmentId === assignmentId;
      if (jobs.some((job) => isOpen(job) && isSame(job))) {
        throw refusal(409, 'Assignment already dispatched');
      }
      const id = randomUUID();
      const job: MeshJob = {
        id,
        ...what,
        nodeId: node.id,
        requestedBy: requester.userId,
        createdAt: isoTime(now),
        dueAt: isoTime(due),
        expiresAt: due + DAY_MS,
        status: 'queued',
        sealed: sealForWorker(
          request,
          node.encryptionPublicKey,
          jobContext(organizationId, id, node.id),
        ),
        sourceSnapshotSha256: digest,
        receiptId: null,
        completedAt: null,
      };
      jobs.push(job);
      return { job: jobMetadata(job) };
    });
  }

  return { list, enroll, revoke, submit };
}
