// A copy of the built program that a test may configure or damage.

import { cp, symlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { pathToFileURL } from 'node:url';
import { INSTALLATION_ROOT } from '../../node-runtime/common/installation.js';
import { folderWith, writeFiles } from './folders.js';
import type { startTestNode } from './node.js';

/** Completes with the copy's root. */
export async function copyInstallation(t: TestContext): Promise<string> {
  const [home, project] = [await folderWith(t), dirname(INSTALLATION_ROOT)];
  await cp(INSTALLATION_ROOT, join(home, 'dist'), { recursive: true });
  await cp(join(project, 'package.json'), join(home, 'package.json'));
  await symlink(join(project, 'node_modules'), join(home, 'node_modules'), 'junction');
  return join(home, 'dist');
}

/** Does what an operator does: enters the special organizations and starts the node again. */
export async function enterOrganizations(
  t: TestContext,
  node: Pick<Awaited<ReturnType<typeof startTestNode>>, 'restart'>,
  organizations: object,
): Promise<string> {
  const root = await copyInstallation(t);
  await writeFiles(root, { 'public/organizations.json': JSON.stringify(organizations) });
  const { startNode } = (await import(
    pathToFileURL(join(root, 'server.js')).href
  )) as typeof import('../../server.js');
  await node.restart(async () => undefined, startNode);
  return root;
}
