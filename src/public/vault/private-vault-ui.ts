// The "Protected Records" page. What it loads stays in memory only: nothing goes into the shared
// workspace, the browser's storage or any cache, and the vault checks every access.

import { messageOf, textOf } from '../common/text.js';
import { localTime, timeMarkup } from '../ui/device-time.js';
import { icon } from '../ui/icons.js';
import { html, type Markup } from '../ui/markup.js';
import type { AccountApi, LocalWorkspace, Say } from '../ui/page.js';
import { standingNote } from '../ui/phone.js';
import { rememberMember } from '../ui/same-member.js';
import { newProtectedFile, newRecord } from './private-vault-ui/new-record.js';
import { openRecord } from './private-vault-ui/open-record.js';
import { loadRecords, type RecordList, type Row } from './private-vault-ui/record-list.js';
import { closeVaultDialog, type VaultAccess } from './private-vault-ui/vault-dialog.js';

interface PrivateVaultOptions {
  readonly workspace: () => LocalWorkspace | null;
  readonly account: () => AccountApi;
  readonly request: AccountApi['request'];
  readonly notify: Say;
  readonly onUpdated: () => void;
}

/** The outcome of the last load, and whose it is. */
interface HeldList extends RecordList {
  readonly vault: VaultAccess;
  readonly error: string;
}

const BOUNDARY = html`<p>Only explicitly named organization members can read a protected record. Sharing and revoking access rotate that record’s encryption keys. Records in the older shared workspace are <strong>not</strong> retroactively protected.</p>
  <p>Whoever runs Wovent’s node could open protected records, too. Local host-managed encryption is not independent end-to-end encryption. Device compromise, previously exported copies and unreviewed legacy data are not covered by this protection.</p>`;

const head = (): Markup => html`<div class="spread">
    <p class="lead introduction">Person-specific, separately encrypted records for confidential board, staff, youth, medical or finance details.</p>
    <div class="cluster">
      <button type="button" class="primary" data-vault-action="new">+ New private record</button>
      <button type="button" data-vault-action="file">+ Protected PDF or Office file (2 MB)</button>
    </div>
  </div>
  ${standingNote(html`<h2>Privacy boundary</h2>`, BOUNDARY)}`;

/** A card has no title: titles exist only inside the sealed content. */
function card({ id, classification, updatedAt: instant, owner }: Row): Markup {
  const updatedAt = textOf(instant);
  const facts = [classification, localTime(updatedAt)].filter(Boolean).join(', ');
  return html`<article class="card" data-key="${id}">
  <div class="spread"><span class="symbol">${icon('protected')}</span><span class="chip">${classification}</span></div>
  <h3>Private record</h3>
  <p class="muted">Last updated: ${localTime(updatedAt) ? timeMarkup(updatedAt) : 'unknown'}</p>
  <footer class="spread">
    <span class="muted">${owner ? 'Owned by you' : 'Shared with you'}</span>
    <button type="button" data-vault-action="open" value="${id}" aria-label="View with authorized access: ${facts}">View with authorized access</button>
  </footer>
</article>`;
}

function failureOf({ error, unreadable }: HeldList): string {
  if (unreadable === 0) return error;
  const [what, them] =
    unreadable === 1
      ? ['One protected record of this organization', 'it']
      : [`${unreadable} protected records of this organization`, 'them'];
  return `${what} can’t be read, and may be missing here. Whoever runs the node can restore ${them} from a backup.`;
}

function listOfCards({ records, error, unreadable }: HeldList): Markup | null {
  if (records.length > 0) return html`<div class="grid wide">${records.map(card)}</div>`;
  // After a failure nobody knows whether there are any.
  if (error !== '' || unreadable > 0) return null;
  return html`<p class="empty" data-icon="protected">No protected records are available to your individual account in this organization.</p>`;
}

export function makePrivateVaultUI({
  workspace,
  account,
  request,
  notify,
  onUpdated,
}: PrivateVaultOptions) {
  let held: HeldList | null = null;
  /** The load that is under way; an earlier one that ends later counts for nothing. */
  let loading: VaultAccess | null = null;

  function openVault(): VaultAccess | null {
    const { id, name = '' } = workspace() ?? {};
    if (id === undefined) return null;
    return {
      organizationId: id,
      organizationName: name,
      userId: account().user?.id ?? '',
      recordsPath: `/api/private/orgs/${id}/records`,
      request,
      notify,
      isCurrent: rememberMember({ workspace, account }),
      changed(message) {
        notify(message);
        void refresh();
      },
    };
  }

  async function load(vault: VaultAccess): Promise<HeldList> {
    try {
      return { vault, ...(await loadRecords(vault)), error: '' };
    } catch (error) {
      return { vault, records: [], unreadable: 0, error: messageOf(error) };
    }
  }

  async function refresh(): Promise<void> {
    const vault = openVault();
    loading = vault;
    if (!vault || held?.error) held = null;
    onUpdated();
    if (!vault) return;
    const list = await load(vault);
    if (loading !== vault) return;
    loading = null;
    if (vault.isCurrent()) held = list;
    onUpdated();
  }

  return {
    refresh,
    /**
     * Shows what others have shared while nobody looked at the page. If the node can't be asked yet, what is
     * there stays.
     */
    async lookAgain(): Promise<void> {
      const vault = openVault();
      if (!vault || loading) return;
      const list = await load(vault);
      if (list.error !== '' || loading || !vault.isCurrent()) return;
      held = list;
      onUpdated();
    },
    render(): Markup {
      const list = held?.vault.isCurrent() ? held : null;
      // Above cards that are there already, the line would only make them jump.
      return html`${head()}
        <p class="message ${list && 'visually-hidden'}" role="status">${loading && 'Loading individually authorized records…'}</p>
        <p class="message error" role="alert">${list && failureOf(list)}</p>
        ${list && listOfCards(list)}`;
    },
    /** Whether the click was on one of its buttons; it is then handled. */
    click({ target }: MouseEvent): boolean {
      const button =
        target instanceof Element && target.closest<HTMLButtonElement>('[data-vault-action]');
      if (!button) return false;
      const vault = openVault();
      const action = button.dataset.vaultAction;
      if (vault && action === 'new') newRecord(vault);
      if (vault && action === 'file') newProtectedFile(vault);
      if (vault && action === 'open') void openRecord(vault, button.value);
      return true;
    },
    /** Another member or organization: no card and no open record of the last one stays. */
    reset(): void {
      held = null;
      closeVaultDialog();
    },
  };
}

export type PrivateVaultUI = ReturnType<typeof makePrivateVaultUI>;
