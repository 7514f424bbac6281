// Lets a module that is loaded on demand add its style sheet to the page.

const sheets = new Map<string, Promise<void>>();

/** A line that drops for a moment takes single files along. */
const MOST_TRIES = 3;

function load(href: string, tries = 1): Promise<void> {
  const link = Object.assign(document.createElement('link'), { rel: 'stylesheet', href });
  const settled = new Promise<void>((resolve) => {
    link.addEventListener('load', () => resolve());
    link.addEventListener('error', () => {
      link.remove();
      resolve(tries < MOST_TRIES ? load(href, tries + 1) : undefined);
    });
  });
  document.head.append(link);
  return settled;
}

/** Adds a style sheet to the page, once: `useStyles('./x.css', import.meta.url)`. */
export function useStyles(path: string, base: string): void {
  const { href } = new URL(path, base);
  if (typeof document !== 'undefined' && !sheets.has(href)) sheets.set(href, load(href));
}

/** Completes when every sheet asked for so far applies, or has failed to load. */
export async function stylesLoaded(): Promise<void> {
  await Promise.all(sheets.values());
}
