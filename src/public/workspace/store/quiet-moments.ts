// Chooses when the page saves. Handing a large workspace to the browser's storage holds the page up
// for a tenth of a second, so it happens while nobody is typing; and at the latest when the page is
// hidden or left, so that nothing is lost.

const PAUSE = 500;
const LONGEST_DELAY = 30_000;
const SHORTEST_INTERVAL = 1000;

export interface QuietMoments {
  /** Runs the save in the next quiet moment, once for all calls until then. */
  saveLater(save: () => void): void;
  stop(): void;
}

export function createQuietMoments(): QuietMoments {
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
    // An edit is sent within the pause, so that one save holds both the edit and its sending.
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
    saveLater(save) {
      if (!waiting) {
        waitingSince = performance.now();
        timer = setTimeout(consider, PAUSE / 5);
      }
      waiting = save;
    },
    stop() {
      listening.abort();
      saveNow();
    },
  };
}
