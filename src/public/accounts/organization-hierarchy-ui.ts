// The dialog on how organizations are linked: the tree around the open one, requests and handoffs
// between their owners, and the import of a whole tree. The node decides; this shows and asks.

import { fieldsOf } from '../common/fields.js';
import { messageOf, textOf } from '../common/text.js';
import { whileDisabled } from '../ui/buttons.js';
import { createDialog, lineWriter } from '../ui/dialogs.js';
import { html, type Markup } from '../ui/markup.js';
import { isInDialog } from '../ui/occupied.js';
import type { AccountApi, LocalWorkspace, OrganizationView } from '../ui/page.js';
import { rememberMember } from '../ui/same-member.js';
import { useStyles } from '../ui/styles.js';
import { questionAbout } from '../ui/told-apart.js';
import {
  blueprintSection,
  createBlueprintImport,
} from './organization-hierarchy-ui/blueprint-import.js';
import { followChoice } from './organization-hierarchy-ui/controls.js';
import {
  followKind,
  handoffsSection,
  keepToOneLine,
  readHandoffForm,
} from './organization-hierarchy-ui/handoffs.js';
import { type HierarchySnapshot, readSnapshot } from './organization-hierarchy-ui/snapshot.js';
import {
  introduction,
  managerSection,
  treeSection,
} from './organization-hierarchy-ui/structure.js';

useStyles('./organization-hierarchy-ui.css', import.meta.url);

const TITLE = 'Organization structure · VESK managers';
const UNLINK_QUESTION =
  'Disconnect this organization from its parent? All cross-organization handoffs will be revoked. Workspaces and original employees remain unchanged.';
const unlinkChildQuestion = (name: string): string =>
  `Disconnect “${name}” from this organization? All handoffs between the two will be revoked. Its members, records and employees remain unchanged.`;

const FOOTER = html`<footer class="dialog-footer">
  <p class="message" role="status"></p>
  <button type="button" data-dialog-action="close">Close</button>
</footer>`;

export type OrganizationHierarchyUI = ReturnType<typeof makeOrganizationHierarchyUI>;

/** What a button does, with the record that it names and the form that it sends. */
type Action = (recordId: string, form: HTMLFormElement | null) => Promise<string | void>;

export function makeOrganizationHierarchyUI({
  request,
  account,
  current,
  organizations,
  refresh,
  workspace,
}: {
  readonly request: AccountApi['request'];
  readonly account: () => Pick<AccountApi, 'user'>;
  /** The active organization. */
  readonly current: () => OrganizationView | null;
  readonly organizations: () => readonly OrganizationView[];
  /** Reads the memberships again. */
  readonly refresh: () => Promise<void>;
  readonly workspace: () => LocalWorkspace | null;
}) {
  const dialog = createDialog('hierarchyDialog', { emptiesOnClose: true });
  /** What the dialog shows of the organizations around the open one. */
  let shown: HierarchySnapshot | null = null;
  const blueprint = createBlueprintImport(dialog, request, () =>
    organizations().filter(({ role }) => role === 'owner'),
  );
  /** The organization that the dialog was opened on. */
  let openId = '';
  let drawings = 0;

  const statusLine = () => dialog.element.querySelector('footer [role="status"]');

  function fill(content: Markup): void {
    dialog.fill(TITLE, html`${content}${FOOTER}`);
    blueprint.reset();
    // The pressed control has been replaced. The keyboard continues from the heading, and the view
    // doesn't scroll.
    const heading = dialog.part('h2', HTMLHeadingElement);
    heading.tabIndex = -1;
    heading.focus({ preventScroll: true });
  }

  /** Shows what the node says now, unless the member has left the organization or the dialog meanwhile. */
  async function draw(id: string): Promise<boolean> {
    drawings += 1;
    const drawing = drawings;
    const isSameMember = rememberMember({ workspace: current, account });
    const snapshot = readSnapshot(await request(`/api/orgs/${id}/hierarchy`), organizations());
    // A call that began later has newer data and may have finished first.
    if (drawing !== drawings) return false;
    const organization = current();
    const hasGoneOn = !dialog.element.open && isInDialog();
    if (organization?.id !== id || !isSameMember() || hasGoneOn) {
      dialog.close();
      return false;
    }
    shown = snapshot;
    const isOwner = organization.role === 'owner';
    const { nameOf } = snapshot;
    const ownedOthers = organizations()
      .filter((other) => other.role === 'owner' && other.id !== id)
      .map((other) => ({ id: other.id, name: nameOf(other) }));
    fill(html`
      ${introduction({ name: nameOf(organization), role: organization.role })} ${managerSection(snapshot.managerId, isOwner)}
      ${treeSection(snapshot, id, isOwner, ownedOthers)} ${handoffsSection(snapshot, id, isOwner)}
      ${isOwner && !snapshot.parent && blueprintSection}
    `);
    return true;
  }

  async function redraw(id: string): Promise<void> {
    if (!dialog.element.open || openId !== id) return;
    try {
      await draw(id);
    } catch (error) {
      fill(html`<p class="message error" role="alert">${messageOf(error)}</p>`);
    }
  }

  /** What each button does; the text that an action gives goes into the status line. */
  function actionsOf(id: string): Readonly<Record<string, Action>> {
    const hierarchy = `/api/orgs/${id}/hierarchy`;
    const manager = `/api/ai/orgs/${id}/telk/manager`;
    const decide =
      (list: string, decision: string): Action =>
      async (recordId) => {
        await request(`${hierarchy}/${list}/${recordId}/${decision}`, 'POST', {});
        await redraw(id);
      };
    return {
      'ensure-manager': async () => {
        const answer = fieldsOf(await request(`${manager}/ensure`, 'POST', {}));
        return fieldsOf(answer.manager).created === true
          ? 'Encrypted VESK employee created. Activate scoped execution permissions separately.'
          : "This organization's VESK employee already exists; no duplicate was created.";
      },
      'request-parent': async (_, form) => {
        const parentOrganizationId = textOf(form && new FormData(form).get('parentOrganizationId'));
        await request(`${hierarchy}/link-requests`, 'POST', {
          parentOrganizationId: parentOrganizationId.trim(),
        });
        await redraw(id);
      },
      'accept-link': async (recordId) => {
        await request(`${hierarchy}/link-requests/${recordId}/accept`, 'POST', {});
        await refresh();
        await redraw(id);
      },
      'reject-link': decide('link-requests', 'reject'),
      unlink: async () => {
        if (!confirm(questionAbout(UNLINK_QUESTION, shown?.nameOf({ id }) ?? ''))) return;
        await request(`${hierarchy}/parent`, 'DELETE');
        await refresh();
        await redraw(id);
      },
      'unlink-child': async (childId) => {
        const name = shown?.children.find((child) => child.id === childId)?.name ?? '';
        if (!confirm(unlinkChildQuestion(name))) return;
        await request(`/api/orgs/${childId}/hierarchy/parent`, 'DELETE');
        await refresh();
        await redraw(id);
      },
      'send-handoff': async (_, form) => {
        if (!form) return;
        await request(`${hierarchy}/handoffs`, 'POST', readHandoffForm(form));
        form.reset();
        await redraw(id);
        return 'Wovent doesn’t notify the recipient’s owner. Ask them to open “Organization hierarchy & VESK” and answer.';
      },
      'accept-handoff': decide('handoffs', 'accept'),
      'reject-handoff': decide('handoffs', 'reject'),
      'revoke-handoff': decide('handoffs', 'revoke'),
      'import-role': async (handoffId) => {
        const answer = fieldsOf(await request(`${manager}/import-role`, 'POST', { handoffId }));
        return fieldsOf(answer.role).created === true
          ? 'Independent employee role created. Its training and permissions must still be qualified in this organization.'
          : 'Existing independent role instance reused; no duplicate employee.';
      },
      'preview-blueprint': async () => blueprint.preview(id),
      'apply-blueprint': async () => {
        const report = await blueprint.apply(id, refresh);
        await redraw(id);
        return report;
      },
    };
  }

  async function attempt(id: string, step: () => Promise<string | void>): Promise<void> {
    const first = statusLine();
    function say(message: string, outcome?: 'failure'): void {
      // Each drawing brings a new line. Once the dialog is closed or shows another organization, the first
      // one has gone, and a failure becomes a notice.
      const line = (openId === id && statusLine()) || first;
      if (line) lineWriter(line)(message, outcome);
    }
    say('');
    try {
      const report = await step();
      if (report) say(report);
    } catch (error) {
      say(messageOf(error) || 'Hierarchy action denied', 'failure');
    }
  }

  function press(button: HTMLElement | null): void {
    if (!(button instanceof HTMLButtonElement)) return;
    const id = openId;
    const { hierarchy = '', id: recordId = '' } = button.dataset;
    const action = actionsOf(id)[hierarchy];
    if (action) {
      void whileDisabled(button, () => attempt(id, () => action(recordId, button.form)));
    }
  }

  dialog.element.addEventListener('click', ({ target }) => {
    if (target instanceof Element) press(target.closest('button[type="button"][data-hierarchy]'));
    // Without this, the browser would not report it when the same file is corrected and chosen
    // again.
    if (target instanceof HTMLInputElement && target.type === 'file') target.value = '';
  });
  dialog.element.addEventListener('submit', (event) => {
    event.preventDefault();
    press(event.submitter);
  });
  dialog.element.addEventListener('input', ({ target }) => {
    followChoice(target);
    if (target instanceof HTMLSelectElement && target.name === 'kind') {
      const local = workspace();
      void followKind(target, local?.id === openId ? local : null);
    }
    if (target instanceof HTMLTextAreaElement && target.name === 'summary') keepToOneLine(target);
  });
  dialog.element.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || target.type !== 'file') return;
    void attempt(openId, () => blueprint.load(target));
  });

  return {
    /** Opens the dialog on the active organization; fails when the node doesn't tell its hierarchy. */
    async open(): Promise<void> {
      const organization = current();
      if (!organization) return;
      openId = organization.id;
      if (await draw(organization.id)) dialog.open();
    },
  };
}
