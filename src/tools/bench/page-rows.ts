// How fast a member's page is, measured in the browser. The rows run there, in `in-page`.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { createStaticFiles } from '../../node-runtime/http/static-files.js';
import { launchBrowser } from '../../tests/pages/support/browser.js';
import type { Row } from './row.js';

const program = fileURLToPath(new URL('../..', import.meta.url)).replace(/[\\/]$/, '');

/** `name` is that of a module in this folder which exports `inPageRows`. */
export async function* pageRows(name = 'in-page'): AsyncGenerator<Row> {
  const serve = createStaticFiles(program);
  const server = createServer((request, response) => {
    void serve(response, new URL(`http://node${request.url}`));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const browser = await launchBrowser('--js-flags=--expose-gc');
  try {
    const page = await browser.newPage();
    const { port } = server.address() as AddressInfo;
    await page.goto(`http://127.0.0.1:${port}/public/organizations.json`);
    const rows = await page.evaluateHandle(async (module) => {
      const { inPageRows } = (await import(module)) as typeof import('./in-page.js');
      return inPageRows();
    }, `/tools/bench/${name}.js`);
    for (;;) {
      const { done, value } = await rows.evaluate((rows) => rows.next());
      if (done) break;
      yield value;
    }
  } finally {
    await browser.close();
    server.close();
  }
}
