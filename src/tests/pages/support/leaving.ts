import type { Page } from 'playwright-core';
import { withholdAnswers } from './next-member.js';

/**
 * Tries to leave the page while what `send` posts to a path is still under way.
 * @returns the kinds of the questions that the browser asked. Each is answered with staying.
 */
export async function leaveWhile(
  page: Page,
  path: string,
  send: () => Promise<unknown>,
): Promise<string[]> {
  const asked: string[] = [];
  // The window may have a listener that answers every question with yes.
  page.removeAllListeners('dialog');
  page.on('dialog', (question) => {
    asked.push(question.type());
    void question.dismiss();
  });
  const { release } = withholdAnswers(page, path);
  const posted = page.waitForRequest((request) => request.method() === 'POST');
  await send();
  await posted;
  await page.reload({ timeout: 1500 }).catch(() => undefined);
  release();
  return asked;
}
