// When one of the start's files fails to load, because the node restarts or the line drops for a
// moment, the browser runs none of the page and never asks again: no sign-in panel, no word. This
// module imports nothing, so it runs all the same, and loads the page again once the node answers.

const RESTARTS_KEY = 'wovent-restarts';
const MOST_RESTARTS = 3;
const PAUSE_MS = 1000;

let restart: Promise<never> | undefined;

async function reloadWhenPossible(): Promise<void> {
  const line = document.getElementById('statusLine');
  if (line) line.textContent = 'Wovent did not load. Check the connection and reload the page.';
  line?.showPopover();
  // A file that is missing for good must not keep the page reloading.
  const restarts = Number(sessionStorage.getItem(RESTARTS_KEY));
  if (restarts >= MOST_RESTARTS) return;
  sessionStorage.setItem(RESTARTS_KEY, String(restarts + 1));
  do await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  while (!(await fetch('/api/health').catch(() => null))?.ok);
  location.reload();
}

/** Gives this page up. The answer never comes, so nothing that waits for it goes on. */
export const restartPage = (): Promise<never> =>
  (restart ??= new Promise(() => void reloadWhenPossible()));

export function startIsComplete(): void {
  if (!restart) sessionStorage.removeItem(RESTARTS_KEY);
}

for (const script of document.scripts) script.addEventListener('error', () => void restartPage());
