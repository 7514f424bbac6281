// The messenger page in a browser profile of its own, as one of a member's devices.

import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import type { Person } from '../../support/team.js';
import { openWorkspacePage, type WindowOptions } from './workspace-page.js';

/** Opens one of the pages by its entry in the navigation, wherever the layout has put that. */
export async function goTo(page: Page, key: string): Promise<void> {
  await page
    .locator('.tile, #view > *:not(:has(h2:text-is("Set up your organization")))')
    .first()
    .waitFor();
  await page.locator(`[data-page="${key}"]`).first().dispatchEvent('click');
}

export function messengerIn(page: Page) {
  const field = page.getByLabel('Message', { exact: true });
  /** Opens a fold of the page unless it is open. */
  async function unfold(title: string): Promise<void> {
    const fold = page
      .locator('details', { has: page.locator('> summary', { hasText: title }) })
      .last();
    if (!(await fold.evaluate(({ open }: HTMLDetailsElement) => open))) {
      await fold.locator('> summary').click();
    }
  }
  const press = (name: string | RegExp) => page.getByRole('button', { name }).first().click();
  return {
    page,
    field,
    press,
    unfold,
    shows: (text: string | RegExp) => page.getByText(text).first().waitFor(),
    texts: () => page.locator('.chat-text').allTextContents(),
    async startChat(...others: readonly Person[]): Promise<void> {
      await unfold('New conversation');
      for (const { name } of others) await page.getByRole('checkbox', { name }).check();
      await press('Start chat');
      await page.locator('#chatTitle', { hasText: others[0]?.name ?? '' }).waitFor();
    },
    async joinById(roomId: string): Promise<void> {
      await unfold('Join with a meeting ID');
      await page.getByLabel('Meeting room ID').fill(roomId);
      await press('Join by ID');
    },
    openChat: ({ name }: Person) =>
      page.locator('[data-messenger-thread]', { hasText: name }).first().click(),
    /** Completes when the text has left the field. */
    async send(text: string): Promise<void> {
      await field.fill(text);
      await field.press('Enter');
      await page.waitForFunction(
        () => document.querySelector<HTMLTextAreaElement>('.chat textarea')?.value === '',
      );
    },
  };
}

export async function openMessenger(
  t: TestContext,
  browser: Browser,
  address: string,
  { token }: Person,
  {
    expect = 'Connected to encrypted inbox',
    ...options
  }: WindowOptions & { readonly expect?: string } = {},
) {
  const { page, faults } = await openWorkspacePage(browser, address, { ...options, token });
  t.after(async () => {
    await page.context().close();
    assert.deepEqual(faults, []);
  });
  page.on('dialog', (question) => void question.accept());
  await goTo(page, 'messenger');
  const messenger = messengerIn(page);
  await messenger.shows(expect);
  return messenger;
}
