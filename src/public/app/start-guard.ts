// When one of the start's files fails to load, because the node restarts or the line drops for a
// moment, the browser runs none of the page and never asks again: no sign-in panel, no word. This
// module imports nothing, so it runs all the same, and loads the page again once the node answers. It
// also tells the member what else keeps their browser from running the page's code.

const RESTARTS_KEY = 'wovent-restarts';
const MOST_RESTARTS = 3;
const PAUSE_MS = 1000;
/** A request from before the computer slept may never be answered. */
const LONGEST_WAIT_MS = 10_000;

let restart: Promise<never> | undefined;

function say(text: string): void {
  const line = document.getElementById('statusLine');
  if (!line) return;
  line.dataset.icon = 'error';
  line.textContent = text;
  // A browser that knows no popovers shows the line anyway.
  if ('showPopover' in line) line.showPopover();
}

export async function nodeAnswers(): Promise<boolean> {
  const signal = AbortSignal.timeout(LONGEST_WAIT_MS);
  const answer = await fetch('/api/health', { signal }).catch(() => null);
  // A hotel's sign-in page comes in place of anything, and with status 200.
  return answer?.ok === true && /json/.test(answer.headers.get('content-type') ?? '');
}

async function reloadWhenPossible(): Promise<void> {
  say('Wovent did not load. Check the connection and reload the page.');
  // A file that is missing for good must not keep the page reloading.
  const restarts = Number(sessionStorage.getItem(RESTARTS_KEY));
  if (restarts >= MOST_RESTARTS) return;
  sessionStorage.setItem(RESTARTS_KEY, String(restarts + 1));
  do await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  while (!(await nodeAnswers()));
  location.reload();
}

/** Gives this page up. The answer never comes, so nothing that waits for it goes on. */
export const restartPage = (): Promise<never> =>
  (restart ??= new Promise(() => void reloadWhenPossible()));

/** A browser that can't read one of the start's files runs none of them, and only this says so. */
function explainOldBrowser({ error }: ErrorEvent): void {
  if (!(error instanceof SyntaxError)) return;
  say(
    'This browser is too old for Wovent. Please use Chrome or Edge 123, Firefox 138, Safari 17.5, or a later one.',
  );
}

/** Without these the page's code ends at its first lines, and none of its buttons does anything. */
function explainObstacle(): void {
  if (!isSecureContext) {
    say(
      'Wovent can’t run at this address. Open one that begins with https://, or use the computer that runs Wovent’s node.',
    );
    return;
  }
  try {
    for (const storage of [sessionStorage, localStorage]) storage.getItem(RESTARTS_KEY);
  } catch {
    say(
      'Wovent can’t run, since this browser keeps no data for it. Allow cookies and site data for this address, then reload the page.',
    );
  }
}

const sheets = [...document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')];

/** Without its styles, the page may show nothing but controls that do nothing. */
function hasStyles(): boolean {
  try {
    return sheets.every(({ sheet }) => sheet !== null && sheet.cssRules.length > 0);
  } catch {
    // It is still on its way.
    return false;
  }
}

export function startIsComplete(): void {
  removeEventListener('error', explainOldBrowser);
  if (!restart && hasStyles()) sessionStorage.removeItem(RESTARTS_KEY);
}

addEventListener('error', explainOldBrowser);
explainObstacle();
for (const script of document.scripts) script.addEventListener('error', () => void restartPage());
// The browser may have told of a failed sheet before this module ran. By now, each has loaded or failed.
addEventListener('load', () => {
  if (!hasStyles()) void restartPage();
});
