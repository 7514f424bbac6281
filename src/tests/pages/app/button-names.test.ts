// What a screen reader says of the buttons, and what somebody who steers the page by voice can say.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { sharedBrowser } from '../support/browser.js';
import { openOrganization, type Seed } from '../support/organization-pages.js';

const browser = await sharedBrowser();

const SECTIONS = ['event', 'task', 'project', 'note', 'member', 'shopping', 'expense'] as const;

/** A day of the calendar is named by a part of it, and all others by their words or their label. */
const BUTTONS = 'main :is(button, summary):not(.day)';

/** The name of each button, and the words that it shows. */
const buttonsOf = (page: Page) =>
  page.locator(BUTTONS).evaluateAll((buttons) =>
    buttons
      .filter((button) => button.checkVisibility({ visibilityProperty: true }))
      .map((button) => {
        const shown = (button as HTMLElement).innerText.replace(/\s+/g, ' ').trim();
        return { shown, name: button.ariaLabel ?? shown };
      }),
  );

test('no two buttons of a page have the same name, and each begins with what it shows', async (t) => {
  const { owner, write, openWindow } = await openOrganization(t, browser);
  const seeds = SECTIONS.flatMap((type): Seed[] =>
    ['One', 'Two'].map((title) => [type, `${type}-${title}`, { title: `${title} ${type}` }]),
  );
  const employees = ['Mara', 'Tam'].flatMap((name): Seed[] => [
    ['ai-employee', name, { name, role: 'Steward', instructions: 'Looks after the boats.' }],
    ['ai-training', `${name}-lesson`, { employeeId: name, title: 'Care', reviewState: 'pending' }],
  ]);
  await write(
    ...seeds,
    ...employees,
    ['template', 'a', { title: 'A' }],
    ['template', 'b', { title: 'B' }],
  );
  const { page, open } = await openWindow(owner, 'overview');
  const pages = ['overview', 'schedule', 'tasks', 'projects', 'notes', 'people', 'shopping'];
  for (const key of [...pages, 'budgets', 'templates', 'workforce', 'messenger']) {
    await open(key);
    await page.locator(`[data-page="${key}"].active`).first().waitFor({ state: 'attached' });
    await page.locator(BUTTONS).first().waitFor();
    const buttons = await buttonsOf(page);
    const names = buttons.map(({ name }) => name);
    assert.deepEqual(
      names.filter((name, place) => names.indexOf(name) !== place || name === ''),
      [],
      `${key}: each has a name of its own`,
    );
    for (const { name, shown } of buttons) assert(name.startsWith(shown), `${name} shows ${shown}`);
  }
});
