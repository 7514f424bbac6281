// A bar at the top of the page while the node takes long to answer, whichever part of the page asked.

const PATIENCE_MS = 1000;

/** How many answers are late. */
let late = 0;

function showLate(change: 1 | -1): void {
  late += change;
  const bar = document.getElementById('nodeWait');
  if (!bar) return;
  if (bar.matches(':popover-open')) bar.hidePopover();
  // Showing it again puts it above any dialog that was opened in the meantime.
  if (late > 0) bar.showPopover();
}

/** Returns the same answer, and shows the bar while it is late. */
export async function showWaiting<Answer>(answer: Promise<Answer>): Promise<Answer> {
  let isLate = false;
  const impatience = setTimeout(() => {
    isLate = true;
    showLate(1);
  }, PATIENCE_MS);
  try {
    return await answer;
  } finally {
    clearTimeout(impatience);
    if (isLate) showLate(-1);
  }
}
