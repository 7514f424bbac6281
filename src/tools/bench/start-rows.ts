// What a first visit costs before anybody can sign in.
import { launchBrowser } from '../../tests/pages/support/browser.js';
import { requestsBeforeSignIn, servePageFiles } from '../../tests/pages/support/page-files.js';
import type { Row } from './row.js';

export async function* startRows(): AsyncGenerator<Row> {
  const files = await servePageFiles();
  const browser = await launchBrowser();
  try {
    const { length } = await requestsBeforeSignIn(await browser.newPage(), files.address);
    yield { title: 'Requests before the sign-in panel (a number)', ratio: length, limit: 80 };
  } finally {
    await browser.close();
    await files.stop();
  }
}
