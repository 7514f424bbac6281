// The two pages that a program shows without a node.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { INSTALLATION_ROOT } from '../node-runtime/common/installation.js';
import { html, type Markup, markupText } from '../public/ui/markup.js';
import type { WindowFactory } from './windows.js';

const LAYOUT = `
  body { display: grid; min-height: 100vh; margin: 0; padding: var(--space-5); }
  main { align-self: center; overflow-wrap: anywhere; }
  .actions { justify-content: end; }`;

/** Such a page can load nothing, so it carries the design system with it. */
function noticeAddress(title: string, content: Markup): string {
  const styles = readFileSync(join(INSTALLATION_ROOT, 'public', 'app.css'), 'utf8');
  const page = html`<title>${title}</title><main class="stack"><h1>${title}</h1>${content}</main>`;
  const text = `<!doctype html><html lang="en"><style>${styles}${LAYOUT}</style>${markupText(page)}`;
  return `data:text/html;charset=utf-8;base64,${Buffer.from(text).toString('base64')}`;
}

export const nodeUnavailablePage = (): string =>
  noticeAddress(
    'VESK',
    html`<p>The authenticated organization node is unavailable.</p>
      <p>Close old Wovent versions and use the matching updated Wovent release.</p>
      <p class="muted">No organization records were changed.</p>`,
  );

/** Completes when the user has closed the box. */
export async function showErrorBox(
  windows: WindowFactory,
  title: string,
  paragraphs: readonly string[],
): Promise<void> {
  const box = await windows.open({ title, width: 520, height: 280, sizeOf: 'page', staysOn: null });
  await box.load(
    noticeAddress(
      title,
      html`${paragraphs.map((text) => html`<p>${text}</p>`)}
        <div class="actions"><button class="primary" autofocus onclick="window.close()">OK</button></div>`,
    ),
  );
  await box.closed;
}
