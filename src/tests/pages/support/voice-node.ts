// A whole node with its standard voice, an owner of two organizations, and a VESK in one of them.

import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import type { Environment } from '../../../node-runtime/common/settings.js';
import { startWorkforceNode } from '../../support/workforce.js';
import { buttonsShowing } from './buttons.js';
import { listenTo, standInBrowserRecognizer } from './voice.js';
import { openWorkspacePage, type WindowOptions } from './workspace-page.js';

export const STANDARD_VOICE = 'Wovent standard voice';

export async function startVoiceNode(t: TestContext, browser: Browser, settings?: Environment) {
  const node = await startWorkforceNode(t, settings);
  const { manager } = await node.call('POST', `${node.ai}/telk/manager/ensure`, node.owner, {});
  const { employeeId: veskId } = manager as { readonly employeeId: string };
  await node.call('POST', '/api/orgs', node.owner, { name: 'Choir' });

  async function openWindow({ prepare, ...options }: WindowOptions) {
    let ears: Awaited<ReturnType<typeof listenTo>> | undefined;
    const asked: string[] = [];
    const { page, faults } = await openWorkspacePage(browser, node.address, {
      ...options,
      async prepare(opening: Page) {
        ears = await listenTo(opening);
        await standInBrowserRecognizer(opening);
        await prepare?.(opening);
        opening.on('request', (request) => {
          if (request.url().includes('/api/ai')) asked.push(`${request.method()} ${request.url()}`);
        });
      },
    });
    assert.ok(ears);
    t.after(async () => {
      if (!page.isClosed()) await page.unrouteAll({ behavior: 'ignoreErrors' });
      await page.context().close();
      assert.deepEqual(faults, []);
    });
    const press = (name: string) => buttonsShowing(page, name).click();
    return { page, ears, asked, press };
  }

  return {
    ...node,
    veskId,
    openWindow,
    /** What the owner does once, so that VESK may answer. */
    async setUpVESK(): Promise<void> {
      await node.teach(veskId);
      await node.grant(veskId);
    },
  };
}
