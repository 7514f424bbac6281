// The workforce page of an organization with one taught and granted employee.

import { createHash, randomUUID } from 'node:crypto';
import type { TestContext } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { buttonsShowing } from './buttons.js';
import { openOrganization, type Seed } from './organization-pages.js';

export const LESSON = 'Boats are rinsed with fresh water after every outing.';
export const QUESTION = 'How are the boats rinsed after an outing?';

export async function openWorkforcePage(
  t: TestContext,
  browser: Browser,
  ...seeds: readonly Seed[]
) {
  const organization = await openOrganization(t, browser);
  const { id, owner, node } = organization;
  const employeeId = randomUUID();
  const ai = `/api/ai/orgs/${id}`;
  const lesson = {
    employeeId,
    employeeName: 'Mara',
    scopeOrganizationId: id,
    reviewState: 'approved',
    kind: 'lesson',
    title: 'Boat care',
    content: LESSON,
    sourceSha256: createHash('sha256').update(LESSON).digest('hex'),
  };
  await organization.write(
    [
      'ai-employee',
      employeeId,
      { name: 'Mara', role: 'Steward', instructions: 'Looks after the boats.' },
    ],
    ['ai-training', randomUUID(), lesson],
    ...seeds,
  );
  await node.call('POST', `${ai}/telk/manager/ensure`, owner, {});
  await node.call('POST', `${ai}/nodes/enroll`, owner, { employeeId, scopes: ['ai.reason'] });
  const window = await organization.openWindow(owner, 'workforce');
  await cardOf(window.page, 'Mara').getByText('reasoning granted').waitFor();
  return {
    ...organization,
    ...window,
    ai,
    employeeId,
    /** Waits for a text in the dialog. */
    says: (text: string) => window.dialog.getByText(text).first().waitFor(),
    choose: (name: string) => buttonsShowing(window.dialog, name).first().click(),
  };
}

export const cardOf = (page: Page, name: string) =>
  page.locator('.employee').filter({ has: page.getByRole('heading', { name, exact: true }) });

/** Opens the reports as the assistant does, since no button of the page leads to them. */
export const openReports = (page: Page) =>
  page.evaluate(() => {
    const button = document.body.appendChild(document.createElement('button'));
    button.dataset.page = 'reporting';
    button.click();
    button.remove();
  });

/** Keeps the node's answers at a path back until `release`; `asked` completes with the first request. */
export async function holdAnswers(page: Page, path: string) {
  let release = (): void => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route(path, async (route) => {
    await released;
    await route.fallback();
  });
  return { asked: page.waitForRequest(path), release };
}
