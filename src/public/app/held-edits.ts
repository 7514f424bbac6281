// The review of edits that were held back when the organization's key changed.
//
//   const reviewHeldKeyRotationEdits = createHeldEdits(page, store);

import { cutText, textOf } from '../common/text.js';
import type { WorkspaceOperation } from '../log/core.js';
import { attempt, createDialog, lineWriter, type PageDialog } from '../ui/dialogs.js';
import { html, type Markup } from '../ui/markup.js';
import type { KeyEpochQuarantine, Page } from '../ui/page.js';
import { rememberMember } from '../ui/same-member.js';
import type { ReviewAction } from '../workspace/organization-key-epoch.js';
import type { PageStore } from '../workspace/store.js';

function heldEdit({ entityType, entityId, patch, deleted }: WorkspaceOperation): Markup {
  const label = textOf(patch?.title) || textOf(patch?.name) || entityId || 'Record';
  return html`<li class="row">
    <div>
      <b>${entityType} · ${cutText(label, 120)}</b>
      <p class="muted">
        ${
          deleted
            ? 'Deleted item (will be reapplied as deletion)'
            : cutText(JSON.stringify(patch ?? {}), 480)
        }
      </p>
    </div>
  </li>`;
}

const content = (edits: readonly WorkspaceOperation[]): Markup => html`
  <p class="muted">
    Your old unsent changes are preserved ONLY on this device. They have not been uploaded under the new organization encryption key. Review their contents and choose whether to reapply them against the newly synchronized workspace or discard them. Reapplication will create new auditable operations attributed to this currently signed-in device.
  </p>
  <ul class="rows held-edits" tabindex="0" aria-label="Held offline changes">
    ${edits.map(heldEdit)}
  </ul>
  <div class="actions">
    <button type="button" class="quiet" data-dialog-action="close">Keep held for later</button>
    <button type="button" class="danger" data-review="discard">Discard held offline changes</button>
    <button type="button" class="primary" data-review="reapply">
      Reapply reviewed offline changes
    </button>
    <p class="message error" role="alert"></p>
  </div>
`;

/** What the dialog shows, and whether the member who opened it is still there. */
interface Review extends Pick<KeyEpochQuarantine, 'edits'> {
  readonly isSameMember: () => boolean;
}

/** Makes the function that opens the review for the active workspace. */
export function createHeldEdits(page: Page, store: Pick<PageStore, 'reviewHeldEdits'>): () => void {
  let dialog: PageDialog | null = null;

  /** What the active workspace holds back for the signed-in member. */
  function heldHere(): KeyEpochQuarantine | null {
    const workspace = page.workspace();
    const held = workspace?.keyEpochQuarantine;
    const isOwn =
      held?.organizationId === workspace?.id && held?.userId === page.account().user?.id;
    return held && held.edits.length > 0 && isOwn ? held : null;
  }

  /** Whether the member would decide on what they have seen, and on nothing else; says why not. */
  function isStillReviewed({ edits, isSameMember }: Review): boolean {
    if (!isSameMember()) {
      page.toast('Your identity or organization changed. Review cancelled', 'failure');
      return false;
    }
    const seen = new Set(edits.map(({ opId }) => opId));
    const held = heldHere()?.edits ?? [];
    if (held.length > 0 && held.every(({ opId }) => seen.has(opId))) return true;
    dialog?.close();
    page.render();
    page.toast(
      held.length === 0
        ? 'These changes were sent or reviewed already'
        : 'More changes were held back meanwhile. Review them as well',
      'failure',
    );
    return false;
  }

  async function review(action: ReviewAction, reviewed: Review): Promise<void> {
    if (!isStillReviewed(reviewed)) return;
    const count = reviewed.edits.length;
    const question =
      action === 'reapply'
        ? `Reapply all ${count} inspected offline edits to the current organization?`
        : `Discard all ${count} held offline edits permanently?`;
    if (!confirm(question)) return;
    // Edits get clocks above everything in the log. With half a log, older values would win.
    if (action === 'reapply' && !(await page.catchUp())) {
      throw new Error('The organization must be synchronized first. Your changes stay held.');
    }
    const workspace = page.workspace();
    if (!workspace || !isStillReviewed(reviewed)) return;
    const saved = store.reviewHeldEdits(workspace, action);
    dialog?.close();
    page.render();
    void page.syncNow();
    if (!(await saved)) return;
    page.toast(
      action === 'reapply'
        ? 'Reviewed edits queued under the current organization key'
        : 'Old offline edits discarded after your approval',
    );
  }

  return function reviewHeldKeyRotationEdits() {
    const held = heldHere();
    if (!held) {
      page.toast(
        'Sign in as the original authorized member to review held offline changes',
        'failure',
      );
      return;
    }
    const { edits } = held;
    const reviewed = { edits, isSameMember: rememberMember(page) };
    dialog ??= createDialog('heldEditsDialog', { emptiesOnClose: true });
    dialog.fill(
      `Review ${edits.length} offline changes after organization key rotation`,
      content(edits),
    );
    const say = lineWriter(dialog.part('[role="alert"]', HTMLElement));
    for (const action of ['discard', 'reapply'] as const) {
      const button = dialog.part(`[data-review="${action}"]`, HTMLButtonElement);
      button.addEventListener(
        'click',
        () => void attempt(button, say, () => review(action, reviewed), page.toast),
      );
    }
    dialog.open();
  };
}
