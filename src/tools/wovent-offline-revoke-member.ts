// Removes a member for good, or undoes an interrupted removal. For the owner, on the node's machine,
// while no node runs:
//
//   node dist/tools/wovent-offline-revoke-member.js --root=/srv/wovent/data --action=revoke \
//     --org=ORGANIZATION --member=MEMBER --confirm=REVOKE:ORGANIZATION:MEMBER
//   node dist/tools/wovent-offline-revoke-member.js --root=/srv/wovent/data --action=recover \
//     --org=ORGANIZATION --confirm=RESTORE:ORGANIZATION

import { stat } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { readAccountFile } from '../node-runtime/accounts/auth-service/database.js';
import { holdDataFolder } from '../node-runtime/common/data-folder.js';
import { hasListener, hasNode, notedPort, USUAL_PORTS } from '../node-runtime/common/listeners.js';
import { isMainModule } from '../node-runtime/common/main-module.js';
import {
  clearLeftovers,
  recoverOfflineOrgKeyRotation,
  rotateOfflineOrganizationKey,
} from '../node-runtime/telk-runtime/org-key-rotation.js';
import { fieldsOf } from '../public/common/fields.js';
import { isUuidInAnyCase } from '../public/common/identifiers.js';
import { messageOf } from '../public/common/text.js';

const OPTIONS = new Set(['root', 'org', 'member', 'confirm', 'action', 'port']);
const DEFAULT_PORT = 4177;

function readOptions(args: readonly string[]): ReadonlyMap<string, string> {
  return new Map(
    args.map((argument) => {
      const [, name, value] = /^--([^=]+)=(.*)$/s.exec(argument) ?? [];
      if (name === undefined || value === undefined) throw new Error('Invalid CLI argument');
      return [name, value];
    }),
  );
}

/** How to tell that a port is a node's. */
interface Probes {
  readonly isTaken: typeof hasListener;
  /** For the noted port, which may be another program's by now. */
  readonly isNode: typeof hasNode;
}

async function assertNoListener(root: string, port: number, probes: Probes): Promise<void> {
  const certain = new Set([...USUAL_PORTS, port]);
  const noted = await notedPort(root);
  const taken: number[] = [];
  for (const each of certain) if (await probes.isTaken(each)) taken.push(each);
  if (noted !== null && !certain.has(noted) && (await probes.isNode(noted))) taken.push(noted);
  if (taken.length === 0) return;
  throw new Error(
    `Refusing online key rotation: local Wovent-related service listener active on port(s) ${taken.join()}`,
  );
}

/** The node could not read what root replaces, so root works as the user to whom the data belongs. */
async function workAsOwnerOf(root: string): Promise<void> {
  if (process.getuid?.() !== 0) return;
  const { uid, gid } = await stat(root);
  process.setgroups?.([gid]);
  process.setgid?.(gid);
  process.setuid?.(uid);
}

/** Works while no node can start on the folder, and leaves no stray copy of a key there. */
async function holding<Result>(root: string, work: () => Promise<Result>): Promise<Result> {
  const release = await holdDataFolder(root);
  try {
    await clearLeftovers(root);
    return await work();
  } finally {
    await release();
  }
}

/** Carries out one command line; completes with what there is to print. */
export async function runOfflineTool(
  args: readonly string[],
  isTaken = hasListener,
  isNode = hasNode,
): Promise<object> {
  const probes = { isTaken, isNode };
  const options = readOptions(args);
  const [folder = '', organizationId = '', member = ''] = ['root', 'org', 'member'].map((name) =>
    options.get(name),
  );
  if (
    !isAbsolute(folder) ||
    !isUuidInAnyCase(organizationId) ||
    ![...options.keys()].every((name) => OPTIONS.has(name))
  ) {
    throw new Error('Use an absolute data root and a canonical organization UUID');
  }
  const root = resolve(folder);
  const port = Number(options.get('port') ?? (process.env.PORT || DEFAULT_PORT));
  if (!Number.isInteger(port) || port < 1 || port > 65535) {
    throw new Error('A valid configured service port is mandatory');
  }
  await assertNoListener(root, port, probes);

  await workAsOwnerOf(root);
  const { accounts } = await readAccountFile(root);
  const { members = [] } = accounts.orgs.find(({ id }) => id === organizationId) ?? {};
  if (!members.some(({ role }) => role === 'owner')) {
    throw new Error('Registered organization owner required');
  }
  const confirmed = options.get('confirm');
  switch (options.get('action')) {
    case 'recover':
      if (confirmed !== `RESTORE:${organizationId}`) {
        throw new Error('Exact owner-confirmed recovery authorization required');
      }
      return holding(root, () =>
        recoverOfflineOrgKeyRotation({ root, organizationId, offlineExclusive: true }),
      );
    case 'revoke':
      if (!isUuidInAnyCase(member) || confirmed !== `REVOKE:${organizationId}:${member}`) {
        throw new Error('Exact owner-approved member revocation confirmation required');
      }
      if (!members.some(({ userId, role }) => userId === member && role !== 'owner')) {
        throw new Error('Member is not a revocable non-owner of this organization');
      }
      return holding(root, () =>
        rotateOfflineOrganizationKey({
          root,
          organizationId,
          removeUserId: member,
          offlineExclusive: true,
          ownerConfirmed: true,
          beforeReplacing: () => assertNoListener(root, port, probes),
        }),
      );
    default:
      throw new Error('Explicit action=revoke or recover required');
  }
}

if (isMainModule(import.meta.url)) {
  try {
    console.log(JSON.stringify(await runOfflineTool(process.argv.slice(2)), null, 2));
  } catch (error) {
    const { path } = fieldsOf(error);
    const message = messageOf(error);
    console.error(message);
    if (typeof path === 'string' && !message.includes(path)) console.error(`in ${path}`);
    process.exitCode = 1;
  }
}
