// Chooses when the page writes local storage. With a large workspace that blocks the page for a tenth
// of a second, so it waits for a pause in typing, but not beyond the moment the page is hidden or left.

const PAUSE = 500;
const LONGEST_DELAY = 30_000;
const SHORTEST_INTERVAL = 1000;

export function createQuietMoments() {
  let waiting: (() => void) | null = null;
  let waitingSince = 0;
  let lastInput = 0;
  let lastSave = Number.NEGATIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function saveNow(): void {
    if (!waiting) return;
    clearTimeout(timer);
    const save = waiting;
    waiting = null;
    save();
    lastSave = performance.now();
  }

  function consider(): void {
    const now = performance.now();
    // The pause also counts from the request to save: an edit is usually pushed within it, and one
    // write then stores both the edit and its entry in `sent`.
    const quietSince = Math.max(lastInput, waitingSince);
    const isQuiet = now >= quietSince + PAUSE || now >= waitingSince + LONGEST_DELAY;
    if (isQuiet && now >= lastSave + SHORTEST_INTERVAL) saveNow();
    else timer = setTimeout(consider, PAUSE / 5);
  }

  const listening = new AbortController();
  const { signal } = listening;
  const noteInput = (): void => {
    lastInput = performance.now();
  };
  for (const kind of ['keydown', 'input', 'pointerdown', 'wheel']) {
    addEventListener(kind, noteInput, { signal, capture: true, passive: true });
  }
  addEventListener('pagehide', saveNow, { signal });
  document.addEventListener(
    'visibilitychange',
    () => {
      if (document.visibilityState === 'hidden') saveNow();
    },
    { signal },
  );

  return {
    /** Runs the save in the next quiet moment, once for all calls until then. */
    saveLater(save: () => void): void {
      if (!waiting) {
        waitingSince = performance.now();
        timer = setTimeout(consider, PAUSE / 5);
      }
      waiting = save;
    },
    stop(): void {
      listening.abort();
      saveNow();
    },
  };
}
