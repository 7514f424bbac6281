// The dialog "Private AI worker nodes". It belongs to the organization that it was opened for.

import { isOwnerOrAdmin } from '../common/roles.js';
import { read, type Shape } from '../common/shapes.js';
import { messageOf, textOf } from '../common/text.js';
import { itemsByType } from '../log/core.js';
import { onActions } from '../ui/actions.js';
import { attempt, CLOSE_BUTTON, createDialog, type PageDialog } from '../ui/dialogs.js';
import { html } from '../ui/markup.js';
import { rememberMember } from '../ui/same-member.js';
import { questionAbout } from '../ui/told-apart.js';
import { type ChosenWords, followChoices } from '../workforce/workbench/chosen-words.js';
import type { WorkbenchCallbacks } from '../workforce/workbench.js';
import { type Enrolment, isEnrolment, isListing, type Listing } from './mesh-listing.js';
import { activationBox, listingContent, workerNames } from './mesh-ui/content.js';

const TITLE = 'Private AI worker nodes';
const WAITING = html`<p class="muted">Verifying registered worker nodes...</p>
  <progress aria-hidden="true"></progress>`;

/** One opening of the dialog. A late answer changes only the visit that asked for it. */
interface Visit {
  readonly organizationId: string;
  /** Whether its member is still at work in that organization. */
  readonly isCurrent: () => boolean;
  listing?: Listing;
  enrolment?: Enrolment | undefined;
  failure: string;
  refreshing?: Promise<void> | undefined;
}

const answerOf = <Value>(shape: Shape<Value>, answer: unknown): Value =>
  read(shape, answer, () => new Error('The node gave an unexpected answer'));

export function makeMeshUI(options: WorkbenchCallbacks) {
  const { workspace, request, getRole, notify, catchUp } = options;
  let dialog: PageDialog | undefined;
  let words: ChosenWords | undefined;
  let current: Visit | undefined;

  const assignments = () => itemsByType(workspace()?.ops, 'ai-assignment');

  const call = ({ organizationId }: Visit, path: string, body?: object): Promise<unknown> =>
    request(`/api/ai/mesh/orgs/${organizationId}/${path}`, body ? 'POST' : 'GET', body);

  function draw(visit: Visit): void {
    const shown = workspace();
    if (visit !== current || !visit.isCurrent() || !shown) return;
    const { listing, enrolment, failure } = visit;
    const waiting = failure ? '' : WAITING;
    dialog?.update(
      TITLE,
      html`${CLOSE_BUTTON}<div class="stack" aria-live="polite">
          ${enrolment ? activationBox(enrolment) : ''}
          ${listing ? listingContent(listing, shown, getRole() === 'owner') : waiting}
        </div>
        <div class="actions">
          <button type="button" data-icon="sync" data-mesh-action="refresh">Refresh nodes</button>
          <p class="message error" role="alert">${failure}</p>
        </div>`,
    );
    words?.follow();
  }

  async function readListing(visit: Visit): Promise<void> {
    try {
      const listing = answerOf(isListing, await call(visit, 'nodes'));
      visit.listing = listing;
      visit.failure = '';
      // An earlier listing, which stays when this one fails, may not have the new worker yet.
      const enrolled = listing.nodes.find(({ id }) => id === visit.enrolment?.node.id);
      if (enrolled?.status !== 'pending') visit.enrolment = undefined;
    } catch (error) {
      visit.failure = `Private node status unavailable: ${messageOf(error)}`;
    }
    visit.refreshing = undefined;
    draw(visit);
  }

  function refreshVisit(visit: Visit): Promise<void> {
    visit.refreshing ??= readListing(visit);
    return visit.refreshing;
  }

  async function refresh(): Promise<void> {
    if (!current || !dialog?.element.open) return;
    if (current.isCurrent()) await refreshVisit(current);
    else dialog.close();
  }

  /**
   * Waits for a refresh that is under way, because it may show the state before the change, and
   * then refreshes again.
   */
  async function refreshAfterChange(visit: Visit): Promise<void> {
    await visit.refreshing;
    if (visit.isCurrent()) await refreshVisit(visit);
  }

  async function revoke(visit: Visit, nodeId: string): Promise<void> {
    if (getRole() !== 'owner') return;
    const name = workerNames(visit.listing?.nodes ?? [])({ id: nodeId });
    const question = 'Revoke this private AI worker and interrupt outstanding assigned work?';
    if (!confirm(questionAbout(question, name))) return;
    await call(visit, `nodes/${nodeId}/revoke`, {});
    notify('Private worker revoked');
    await refreshAfterChange(visit);
  }

  async function enroll(visit: Visit, form: HTMLFormElement): Promise<void> {
    if (getRole() !== 'owner') {
      throw new Error('Only the organization owner can enroll worker identities');
    }
    const typed = new FormData(form);
    await catchUp();
    const answer = await call(visit, 'nodes', {
      employeeId: typed.get('employeeId'),
      label: typed.get('label'),
      signingPublicKey: textOf(typed.get('signingPublicKey')).trim(),
      encryptionPublicKey: textOf(typed.get('encryptionPublicKey')).trim(),
      capabilities: ['ai.reason'],
    });
    form.reset();
    form.closest('details')?.removeAttribute('open');
    await refreshAfterChange(visit);
    if (!visit.isCurrent()) throw new Error('Organization switched');
    // The challenge is never shown again, so it is shown also when the dialog was closed meanwhile.
    visit.enrolment = answerOf(isEnrolment, answer);
    current = visit;
    draw(visit);
    dialog?.open();
    dialog?.element.querySelector<HTMLElement>('[data-activation]')?.focus();
  }

  async function dispatch(visit: Visit, form: HTMLFormElement): Promise<void> {
    if (!isOwnerOrAdmin(getRole())) throw new Error('Administrator required');
    const { nodeId, assignmentId } = Object.fromEntries(new FormData(form));
    const assignment = assignments().find(({ id }) => id === assignmentId);
    if (!assignment) throw new Error('Selected assignment no longer exists');
    const wordsSha256 = await words?.digestOf('assignmentId');
    const question =
      'Authorize this exact assignment on the private AI worker? Result requires human review.';
    // A worker that was chosen can be gone by now, and the list then shows another one.
    const chosen = Array.from(form.querySelectorAll('select'), (list) =>
      textOf(list.selectedOptions[0]?.text),
    );
    if (!confirm(questionAbout(question, chosen.toReversed().join(' → ')))) return;
    await catchUp();
    const { employeeId } = assignment.values;
    const order = { nodeId, assignmentId, employeeId, wordsSha256 };
    await words?.order(() => call(visit, 'jobs', order));
    notify('Signed private AI work job queued');
    await refreshAfterChange(visit);
  }

  function act(
    button: HTMLButtonElement,
    prefix: string,
    action: (visit: Visit) => Promise<void>,
  ): void {
    const visit = current;
    if (!visit?.isCurrent()) return;
    const say = (message: string): void => {
      visit.failure = message && prefix + message;
      draw(visit);
    };
    void attempt(
      button,
      say,
      () => action(visit),
      (message, outcome) => notify(prefix + message, outcome),
    );
  }

  function makeDialog(): PageDialog {
    const made = createDialog('meshDialog');
    made.element.classList.add('wide');
    words = followChoices(made.element, assignments);
    onActions(made.element, 'data-mesh-action', notify, {
      refresh,
      revoke: (nodeId, button) =>
        act(button, 'Revocation denied: ', (visit) => revoke(visit, nodeId)),
    });
    made.element.addEventListener('submit', (event) => {
      event.preventDefault();
      const form = event.target as HTMLFormElement;
      const button = form.querySelector('button');
      const action = form.dataset.meshForm === 'enroll' ? enroll : dispatch;
      if (button) act(button, 'Private worker action: ', (visit) => action(visit, form));
    });
    return made;
  }

  async function open(): Promise<void> {
    if (!isOwnerOrAdmin(getRole()))
      return notify('Organization administrator permission required', 'failure');
    const organizationId = workspace()?.id;
    if (!organizationId) return;
    dialog ??= makeDialog();
    current = { organizationId, isCurrent: rememberMember(options), failure: '' };
    dialog.fill(TITLE, html``);
    draw(current);
    dialog.open();
    await refresh();
  }

  /** Another organization or account: nothing of the last one stays, least of all a challenge. */
  function reset(): void {
    current = undefined;
    dialog?.close();
    dialog?.fill(TITLE, html``);
  }

  return { open, refresh, reset };
}
