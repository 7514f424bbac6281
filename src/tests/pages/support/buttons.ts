// Buttons by the words that they show.

import type { Locator, Page } from 'playwright-core';

/**
 * The buttons that show exactly these words. To a screen reader one in a list also says what it is for,
 * as in "Open: Minutes".
 */
export const buttonsShowing = (within: Page | Locator, words: string): Locator =>
  within.getByRole('button', {
    name: new RegExp(`^${words.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}(?:: |$)`),
  });
