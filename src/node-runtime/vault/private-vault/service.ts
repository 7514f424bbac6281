// Who may do what with a record. Every change seals it again as a new version, under a new key.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { compareTexts } from '../../../public/common/text.js';
import type { CallerRequest, VaultPrincipal } from '../../accounts/auth-service/principals.js';
import { createQueueLock } from '../../common/queue-lock.js';
import { createRecentlyUsed } from '../../common/recently-used.js';
import { refusal } from '../../common/refusal.js';
import { isoTime } from '../../common/time.js';
import type { VaultEvent } from './audit-list.js';
import { newRecordOf, revisionOf, trimmedField } from './bodies.js';
import { masterKeyIn } from './master-key.js';
import { openRecordFiles, type RecordFiles } from './record-files.js';
import {
  accessDenied,
  openRecord,
  type RecordHeading,
  sealRecord,
  type VaultContent,
  type VaultRecord,
} from './sealed-record.js';

const FOLDER = 'wovent-private-vault-v1';
/** How much memory the audit lists and record headings of all organizations may take together. */
const MEMORY_BYTES = 32 * 1024 * 1024;

interface PrivateVaultOptions {
  readonly root: string;
  readonly authorize: (request: CallerRequest, organizationId: string) => Promise<VaultPrincipal>;
  readonly now?: () => number;
}

export interface VaultCall {
  readonly req: CallerRequest;
  readonly orgId: string;
  readonly id?: string;
  /** "list", "create", "read", "update", "grant" or "revoke". */
  readonly action?: string;
  readonly body?: unknown;
  /** For a list: leaves out the records that can't be read, and tells how many they are. */
  readonly onlyReadable?: boolean;
}

/** Who may read a record after a grant or a revoke. */
function readersAfter(
  action: 'grant' | 'revoke',
  record: VaultRecord,
  caller: VaultPrincipal,
  target: string,
) {
  if (!isUuidInAnyCase(target) || target === record.ownerId) {
    throw refusal(400, 'Invalid private record recipient');
  }
  if (action === 'grant') {
    if (!caller.activeMemberIds.includes(target)) {
      throw refusal(403, 'Recipient is not a current organization member');
    }
    return [...record.allowedUserIds, target];
  }
  if (!record.allowedUserIds.includes(target))
    throw refusal(400, 'Recipient already has no access');
  return record.allowedUserIds.filter((userId) => userId !== target);
}

export function createPrivateVault({ root, authorize, now = Date.now }: PrivateVaultOptions) {
  const folder = join(root, FOLDER);
  const master = masterKeyIn(folder);
  const withLock = createQueueLock();
  const organizations = createRecentlyUsed<RecordFiles>(MEMORY_BYTES, (files) => files.bytes());

  const instant = (): string => isoTime(now());

  function filesOf({ organizationId }: VaultPrincipal): RecordFiles {
    const files =
      organizations.get(organizationId) ?? openRecordFiles(folder, organizationId, master);
    return organizations.keep(organizationId, files);
  }

  async function saveVersion(
    caller: VaultPrincipal,
    action: VaultEvent['action'],
    heading: Omit<RecordHeading, 'updatedAt'>,
    content: VaultContent,
    at = instant(),
  ): Promise<VaultRecord> {
    const record = sealRecord(await master(), { ...heading, updatedAt: at }, content);
    await filesOf(caller).save(record, { at, actorId: caller.userId, action, recordId: record.id });
    return record;
  }

  async function list(caller: VaultPrincipal, onlyReadable: boolean) {
    let unreadable = 0;
    // The log has the reason already: whoever asks for the readable records was refused the whole list.
    const leaveOut = (): void => {
      unreadable += 1;
    };
    const headings = await filesOf(caller).headings(onlyReadable ? leaveOut : undefined);
    const records = headings
      .filter(({ allowedUserIds }) => allowedUserIds.includes(caller.userId))
      .sort((first, second) => compareTexts(second.updatedAt, first.updatedAt))
      .map(({ id, classification, createdAt, updatedAt, ownerId, allowedUserIds }) => ({
        id,
        classification,
        createdAt,
        updatedAt,
        owner: ownerId === caller.userId,
        sharedWith: allowedUserIds.length - 1,
      }));
    const policy = 'per-person-server-envelope-v1';
    return onlyReadable ? { records, policy, unreadable } : { records, policy };
  }

  async function create(caller: VaultPrincipal, body: unknown) {
    const { classification, content } = newRecordOf(body);
    const { organizationId, userId } = caller;
    const id = randomUUID();
    const createdAt = instant();
    const heading = { organizationId, id, version: 1, ownerId: userId, classification, createdAt };
    await saveVersion(
      caller,
      'create',
      { ...heading, allowedUserIds: [userId] },
      content,
      createdAt,
    );
    return {
      id,
      classification,
      shared: false,
      version: 1,
      encrypted: true,
      externalActionsExecuted: false,
    };
  }

  async function read(caller: VaultPrincipal, record: VaultRecord) {
    const { userId } = caller;
    const { id, classification, version, allowedUserIds } = record;
    const { title, content, attachment = null } = openRecord(await master(), record, userId);
    await filesOf(caller).audit({ at: instant(), actorId: userId, action: 'read', recordId: id });
    const owner = record.ownerId === userId;
    return {
      id,
      classification,
      owner,
      title,
      content,
      attachment,
      version,
      encryptedAtRest: true,
      ...(owner ? { sharedWithUserIds: allowedUserIds.filter((other) => other !== userId) } : {}),
    };
  }

  async function change(
    caller: VaultPrincipal,
    record: VaultRecord,
    action: string,
    body: unknown,
  ) {
    if (record.ownerId !== caller.userId) {
      throw refusal(403, 'Only the record owner may change private access');
    }
    const content = openRecord(await master(), record, caller.userId);
    const next = { ...record, version: record.version + 1 };
    const { id, version } = next;
    if (action === 'update') {
      if (content.attachment) {
        throw refusal(
          409,
          'Protected attachments are immutable; create a new protected record for revisions',
        );
      }
      await saveVersion(caller, 'rekey-update', next, revisionOf(body));
      return { id, version, encrypted: true };
    }
    if (action !== 'grant' && action !== 'revoke')
      throw refusal(405, 'Invalid protected vault action');
    const recipient = trimmedField(body, 'userId');
    const allowedUserIds = readersAfter(action, record, caller, recipient);
    const saved = await saveVersion(
      caller,
      `${action}-rotated-keys`,
      { ...next, allowedUserIds },
      content,
    );
    return {
      id,
      version,
      recipient,
      activeRecipients: saved.allowedUserIds.length - 1,
      encrypted: true,
    };
  }

  async function handle({
    req,
    orgId,
    id = '',
    action = 'list',
    body = {},
    onlyReadable = false,
  }: VaultCall) {
    const caller = await authorize(req, orgId);
    if (caller.organizationId !== orgId || !isUuidInAnyCase(caller.userId)) {
      throw refusal(403, 'Private vault identity denied');
    }
    return withLock(orgId, async (): Promise<Readonly<Record<string, unknown>>> => {
      if (action === 'list') return list(caller, onlyReadable);
      if (action === 'create') return create(caller, body);
      const record = await filesOf(caller).get(id);
      if (!record.allowedUserIds.includes(caller.userId)) throw accessDenied();
      return action === 'read' ? read(caller, record) : change(caller, record, action, body);
    });
  }

  return {
    handle,
    storageClass: 'independent-private-records',
    legacySharedKeyAccepted: false,
  } as const;
}

export type PrivateVault = ReturnType<typeof createPrivateVault>;
