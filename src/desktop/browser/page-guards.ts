// Keeps a page in its window. These guards run in a world of their own, which shares the document
// with the page but none of its scripts, so the page cannot take them away.

import { type AddressRule, isAllowed } from '../windows.js';

export const GUARD_WORLD = 'wovent-guards';
export const GUARD_BINDING = 'woventGuardBinding';

/** Runs in every document, so it refers to nothing around it. */
function installGuards(mayGoTo: (address: string) => boolean, bindingName: string): void {
  function refuse(event: Event, wish: 'window' | 'navigation', address: string): void {
    event.preventDefault();
    const binding = Reflect.get(globalThis, bindingName) as (message: string) => void;
    binding(JSON.stringify({ wish, address }));
  }

  function onClick(event: MouseEvent): void {
    const link = event.composedPath().find((step) => step instanceof HTMLAnchorElement);
    if (!link?.href || event.defaultPrevented || event.button > 1) return;
    const isModified = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    const leaves = !['', '_self', '_top', '_parent'].includes(link.target);
    if (isModified || (leaves && !link.hasAttribute('download')))
      refuse(event, 'window', link.href);
  }
  addEventListener('click', onClick);
  addEventListener('auxclick', onClick);

  // The browser's menu is useful for text fields and selections. Elsewhere it only offers to open
  // things in other windows.
  addEventListener('contextmenu', (event) => {
    const [target] = event.composedPath();
    const isField =
      target instanceof Element && target.matches(':read-write, input[readonly], textarea');
    if (!isField && !getSelection()?.toString()) event.preventDefault();
  });

  // Inside frames, the page's security policy decides which addresses may be shown.
  if (window !== window.top) return;
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    const isOwnDownload = event.downloadRequest !== null && url.startsWith(`blob:${origin}/`);
    if (!isOwnDownload && !mayGoTo(url)) refuse(event, 'navigation', url);
  });
}

export const guardScript = (rule: AddressRule): string =>
  `(${String(installGuards)})((address) => (${String(isAllowed)})(${JSON.stringify(rule)}, address), '${GUARD_BINDING}')`;
