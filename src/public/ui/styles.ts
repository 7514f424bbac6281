// Lets a module that is loaded on demand add its style sheet to the page.

const sheets = new Map<string, Promise<void>>();

/** Adds a style sheet to the page, once: `useStyles('./x.css', import.meta.url)`. */
export function useStyles(path: string, base: string): void {
  const { href } = new URL(path, base);
  if (typeof document === 'undefined' || sheets.has(href)) return;
  const link = Object.assign(document.createElement('link'), { rel: 'stylesheet', href });
  sheets.set(
    href,
    new Promise((resolve) => {
      link.addEventListener('load', () => resolve());
      link.addEventListener('error', () => resolve());
    }),
  );
  document.head.append(link);
}

/** Completes when every sheet asked for so far applies, or has failed to load. */
export async function stylesLoaded(): Promise<void> {
  await Promise.all(sheets.values());
}
