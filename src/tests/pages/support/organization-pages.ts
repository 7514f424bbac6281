// An organization on a whole node with its members' windows, and its room as the relay holds it.

import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { TestContext } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import type { Browser, Page } from 'playwright-core';
import type { Environment } from '../../../node-runtime/common/settings.js';
import {
  type EntityType,
  itemsByType,
  mergeOperationLogs,
  type WorkspaceOperation,
} from '../../../public/log/core.js';
import {
  decryptOperation,
  encryptOperation,
  getWorkspaceKey,
  inviteProof,
  type OperationEnvelope,
} from '../../../public/log/crypto.js';
import { appendChanges, newWorkspace } from '../../../public/workspace/state.js';
import { startTestNode } from '../../support/node.js';
import { NeverTrue, until } from '../../support/until.js';
import { buttonsShowing } from './buttons.js';
import { noticed } from './notices.js';
import { openWorkspacePage } from './workspace-page.js';

export type Seed = readonly [
  type: EntityType,
  id: string,
  patch: Readonly<Record<string, unknown>>,
];

/** Waits until something reads as expected. */
export async function eventually<Value>(
  read: () => Promise<Value>,
  expected: Value,
): Promise<void> {
  let seen: Value | undefined;
  await until(async () => {
    seen = await read();
    return isDeepStrictEqual(seen, expected);
  }).catch((error: unknown) => {
    if (error instanceof NeverTrue) assert.deepEqual(seen, expected);
    throw error;
  });
}

export async function openOrganization(
  t: TestContext,
  browser: Browser,
  { kind, settings }: { readonly kind?: string; readonly settings?: Environment } = {},
) {
  const node = await startTestNode(t, settings);
  const members = await node.foundOrganization(kind);
  const other = await node.call('POST', '/api/orgs', members.owner, { name: 'Choir' });
  const { organizations } = await node.call('GET', '/api/auth/me', members.viewer);
  const [{ secret }] = organizations as [{ readonly secret: string }];
  const key = await getWorkspaceKey(secret);
  const headers = { 'x-workspace-proof': await inviteProof(secret) };
  const room = `/api/workspaces/${members.id}`;

  async function operations(): Promise<WorkspaceOperation[]> {
    const envelopes: OperationEnvelope[] = [];
    for (;;) {
      const response = await node.ask(
        'GET',
        `${room}?cursor=${envelopes.length}`,
        members.owner,
        undefined,
        headers,
      );
      const { messages = [] } = (await response.json()) as { messages?: OperationEnvelope[] };
      if (messages.length === 0) break;
      envelopes.push(...messages);
    }
    return Promise.all(envelopes.map((envelope) => decryptOperation(envelope, key)));
  }

  /** Writes as a member's device does. */
  async function writeAs(token: string, ...seeds: readonly Seed[]): Promise<void> {
    const ops = mergeOperationLogs(await operations());
    const workspace = newWorkspace({ id: members.id, secret, name: '', kind: '', created: 1, ops });
    const changes = seeds.map(([entityType, entityId, patch]) => ({ entityType, entityId, patch }));
    appendChanges(workspace, changes, randomUUID());
    const written = workspace.ops.slice(ops.length);
    const messages = await Promise.all(written.map((edit) => encryptOperation(edit, key)));
    assert.ok((await node.ask('POST', room, token, JSON.stringify({ messages }), headers)).ok);
  }

  /** Writes as another device of the owner's. */
  const write = (...seeds: readonly Seed[]) => writeAs(members.owner, ...seeds);

  async function openWindow(
    token: string,
    pageKey: string,
    prepare?: (page: Page) => Promise<unknown>,
  ) {
    const { page, faults, dialog } = await openWorkspacePage(browser, node.address, {
      token,
      ...(prepare && { prepare }),
    });
    t.after(async () => {
      await page.context().close();
      assert.deepEqual(faults, []);
    });
    page.on('dialog', (question) => void question.accept());
    const selector = page.locator('#workspaceSelect');
    const open = (name: string) =>
      page.locator(`[data-page="${name}"]`).first().dispatchEvent('click');
    const press = (name: string) => buttonsShowing(page, name).first().click();
    await selector.locator('option').first().waitFor({ state: 'attached' });
    await open(pageKey);
    return {
      page,
      dialog,
      open,
      press,
      notice: (text: string) => noticed(page, text),
      /** Changes the organization as the assistant does, without taking the focus from anything. */
      switchTo: (label: 'Choir' | 'Rowing club') =>
        selector.evaluate((select: HTMLSelectElement, name) => {
          select.value = [...select.options].find(({ text }) => text === name)?.value ?? '';
          select.dispatchEvent(new Event('change', { bubbles: true }));
        }, label),
      async choose(
        button: string,
        name: string,
        content: string | Buffer,
        meanwhile?: () => Promise<unknown>,
      ) {
        const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(button)]);
        await meanwhile?.();
        await chooser.setFiles({
          name,
          mimeType: 'application/octet-stream',
          buffer: Buffer.from(content),
        });
      },
      async download(button: string) {
        const [file] = await Promise.all([page.waitForEvent('download'), press(button)]);
        return { name: file.suggestedFilename(), bytes: await readFile(await file.path()) };
      },
    };
  }

  return {
    ...members,
    node,
    otherId: (other.organization as { readonly id: string }).id,
    operations,
    records: async (type: EntityType) => itemsByType(await operations(), type),
    writeAs,
    write,
    openWindow,
  };
}
