// When one of the start's files fails to load, because the node restarts or the line drops for a
// moment, the browser runs none of the page and never asks again: no sign-in panel, no word. This
// module imports nothing, so it runs all the same, and loads the page again once the node answers. It
// also tells the member what else keeps their browser from running the page's code.

const RESTARTS_KEY = 'wovent-restarts';
const MOST_TRIES = 3;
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

/** Completes after a moment, and once the node answers. */
async function nodeIsThere(): Promise<void> {
  do await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  while (!(await nodeAnswers()));
}

async function reloadWhenPossible(): Promise<void> {
  say('Wovent did not load. Check the connection and reload the page.');
  // A file that is missing for good must not keep the page reloading.
  const restarts = Number(sessionStorage.getItem(RESTARTS_KEY));
  if (restarts >= MOST_TRIES) return;
  sessionStorage.setItem(RESTARTS_KEY, String(restarts + 1));
  await nodeIsThere();
  location.reload();
}

/** Gives this page up. The answer never comes, so nothing that waits for it goes on. */
export const restartPage = (): Promise<never> =>
  (restart ??= new Promise(() => void reloadWhenPossible()));

/**
 * A browser that can't read one of the start's files runs none of them, and only this says so. What a browser
 * extension fails to read is reported too, but never as one of our files.
 */
function explainOldBrowser({ error, filename }: ErrorEvent): void {
  const isOwnFile = filename.startsWith(location.origin) && filename.endsWith('.js');
  if (!(error instanceof SyntaxError) || !isOwnFile) return;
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

// Browser extensions add files of their own. Whether those load is not the page's concern.
const scripts = document.querySelectorAll('script[src^="./"]');
const sheets = [
  ...document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"][href^="./"]'),
];

/** Whether a stylesheet has failed to load. While it is on its way, it has no `sheet`. */
function hasFailed({ sheet }: HTMLLinkElement): boolean {
  try {
    return sheet?.cssRules.length === 0;
  } catch {
    return true;
  }
}

/**
 * Without its styles, the page may show nothing but controls that do nothing. A new start would bring them too,
 * but delete what somebody is typing.
 */
async function loadAgain(lost: HTMLLinkElement, tries = MOST_TRIES): Promise<void> {
  // Something in the browser may block it for good.
  if (tries === 0) return;
  await nodeIsThere();
  const link = lost.cloneNode() as HTMLLinkElement;
  link.addEventListener('error', () => void loadAgain(link, tries - 1));
  lost.replaceWith(link);
}

export function startIsComplete(): void {
  removeEventListener('error', explainOldBrowser);
  if (!restart) sessionStorage.removeItem(RESTARTS_KEY);
}

addEventListener('error', explainOldBrowser);
explainObstacle();
for (const script of scripts) script.addEventListener('error', () => void restartPage());
for (const link of sheets.filter(hasFailed)) void loadAgain(link);
// Safari may run this module while others are on their way. By now, each has loaded or failed.
addEventListener('load', () => {
  for (const link of sheets) if (link.isConnected && !link.sheet) void loadAgain(link);
});
