// Leaving the page. Browsers treat a mail address like one to which the page goes, though it stays.

let stays = false;

/** Opens a draft in the member's mail program. */
export function openMailDraft(address: string): void {
  stays = true;
  location.assign(address);
  stays = false;
}

/** A listener for `beforeunload`: the browser asks before the member loses something by leaving. */
export function askBeforeLeaving(event: Event): void {
  if (!stays) event.preventDefault();
}
