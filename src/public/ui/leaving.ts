// Leaving the page. Browsers treat a mail address like one to which the page goes, though it stays.

let stays = false;

export function openEmail(address: string): void {
  stays = true;
  location.assign(address);
  stays = false;
}

/** A listener for `beforeunload`: the browser asks before the member loses something by leaving. */
export function askBeforeLeaving(event: Event): void {
  if (!stays) event.preventDefault();
}

/** How much is under way that would end with the page or with its member's session. */
let underWay = 0;

/** Whether the member signs out now. If something would be lost by it, they are asked. */
export const maySignOut = (): boolean =>
  underWay === 0 ||
  confirm('Something is still being sent, and would be lost. Sign out all the same?');

/** Waits for something that ends with the page, such as an upload. Until then the browser asks too. */
export async function askUntilDone<Result>(work: Promise<Result>): Promise<Result> {
  underWay += 1;
  // A listener of its own, because several uploads can be under way.
  const ask = (event: Event): void => askBeforeLeaving(event);
  addEventListener('beforeunload', ask);
  try {
    return await work;
  } finally {
    underWay -= 1;
    removeEventListener('beforeunload', ask);
  }
}
