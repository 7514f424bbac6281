// The page's store: this device's copy of every organization, kept as one text in the browser's
// storage. Nothing else of the page writes that text.
//
//   const store = createPageStore({
//     storage: localStorage,
//     notify: toast,
//     saveLater: createQuietMoments().saveLater,
//   });
//   window.addEventListener('storage', ({ key, newValue }) => {
//     if (key === STORE_KEY) { store.joinOtherWindow(newValue); render(); }
//   });
//   store.useMemberships(organizations, account.user?.id ?? '');
//   store.append(workspace, [{ entityType: 'task', entityId, patch: { title } }]);

import { isTypedUuid } from '../common/identifiers.js';
import type { Change, LocalWorkspace, OrganizationView } from '../ui/page.js';
import { applyOrganizationKeyEpoch, heldEdits } from './organization-key-epoch.js';
import { withChanges } from './store/changes.js';
import { showHeldEditsTo } from './store/held-by-member.js';
import { hasMoreThan, joinWorkspace } from './store/join.js';
import { anchorsOf, essentialStoreText, readStore, storeText } from './store/text.js';
import { createUnsavedEdits, type StoreStorage } from './store/unsaved-edits.js';

export const STORE_KEY = 'wovent-registered-workspaces-v1';
const ACTOR_KEY = 'krt-collab-preview-device';

export interface PageStoreOptions {
  readonly storage: StoreStorage;
  /** Shows a short message. */
  readonly notify: (message: string) => void;
  /** Runs the given save soon, once for all calls until then. Without it, every change saves at once. */
  readonly saveLater?: (save: () => void) => void;
  readonly now?: () => number;
}

export interface PageStore {
  /** Who this device is in every operation that it makes. */
  readonly actor: string;
  /** The active workspace, and only while the signed-in account belongs to it. */
  workspace(): LocalWorkspace | null;
  /** The workspaces that the signed-in account belongs to, in the order in which they came here. */
  workspaces(): readonly LocalWorkspace[];
  /** Makes another workspace the active one. */
  select(id: string): void;
  /** Appends changes to a workspace's log, whether or not it is still the active one, and saves. */
  append(workspace: LocalWorkspace, changes: readonly Change[]): void;
  /** Takes the account's memberships; an empty list at sign-out. Fails when a key is refused. */
  useMemberships(organizations: readonly OrganizationView[], userId: string): void;
  /** Saves everything; never fails. */
  persist(): void;
  /** Joins what another window of the page wrote. */
  joinOtherWindow(text: string | null): void;
}

function readActor(storage: PageStoreOptions['storage']): string {
  const stored = storage.getItem(ACTOR_KEY);
  if (isTypedUuid(stored)) return stored;
  const actor = crypto.randomUUID();
  try {
    storage.setItem(ACTOR_KEY, actor);
  } catch {
    // With a full storage the name holds until the page is closed.
  }
  return actor;
}

export function createPageStore(options: PageStoreOptions): PageStore {
  const { storage, notify, saveLater, now = Date.now } = options;
  const actor = readActor(storage);
  const stored = readStore(storage.getItem(STORE_KEY));
  stored.active = stored.workspaces[0]?.id ?? null;
  const unsaved = createUnsavedEdits(storage, stored.workspaces);
  /** The key of each organization that the account belongs to, as the last list had it. */
  let memberships: ReadonlyMap<string, string> = new Map();
  let member = '';

  /** From how many operations on the storage had no room for all of them. */
  let tooMany = Number.POSITIVE_INFINITY;
  let toldFull = false;

  const write = (text: string): boolean => {
    try {
      storage.setItem(STORE_KEY, text);
      unsaved.forget();
      return true;
    } catch {
      return false;
    }
  };

  function save(): void {
    const count = stored.workspaces.reduce((sum, { ops }) => sum + ops.length, 0);
    if (count < tooMany) {
      if (write(storeText(stored))) return;
      tooMany = count;
    }
    if (write(essentialStoreText(stored)) || toldFull) return;
    toldFull = true;
    notify('This device’s storage is full. New changes are kept only while this page stays open.');
  }

  const persist = (): void => (saveLater ? saveLater(save) : save());

  const find = (id: string | null): LocalWorkspace | undefined =>
    stored.workspaces.find((workspace) => workspace.id === id);

  const workspaces = (): LocalWorkspace[] =>
    stored.workspaces.filter(({ id }) => memberships.has(id));

  /** Brings a membership's key in. After a new one the whole room is downloaded again. */
  function takeKey(workspace: LocalWorkspace, organization: OrganizationView): void {
    const { secret, keyEpoch } = organization;
    if (secret !== workspace.secret && keyEpoch <= (workspace.keyEpoch ?? 0)) {
      // The node was restored from an old copy. What came since may exist only here, so it is held
      // back like unsent edits; whatever the room does have is let go when it arrives.
      workspace.sent = new Set();
      workspace.keyRestored = now();
    }
    const { id, ops, sent } = workspace;
    if (!applyOrganizationKeyEpoch(workspace, organization, member).rotated) return;
    workspace.ops = anchorsOf(
      id,
      ops.filter(({ opId }) => sent.has(opId)),
    );
    workspace.sent = new Set(workspace.ops.map(({ opId }) => opId));
  }

  function useMembership(organization: OrganizationView, previousKey: string | undefined): void {
    const { id, secret, name, kind, role, keyEpoch } = organization;
    let workspace = find(id);
    if (!workspace) {
      workspace = { id, secret, name, kind, ops: [], sent: new Set(), cursor: 0, created: now() };
      stored.workspaces.push(workspace);
    }
    showHeldEditsTo(member, workspace);
    // A list that only repeats what this window knew must not undo the newer key of another window.
    const isOutdated =
      secret === previousKey && secret !== workspace.secret && keyEpoch < (workspace.keyEpoch ?? 1);
    if (!isOutdated) takeKey(workspace, organization);
    workspace.name = name;
    workspace.kind = kind;
    const isKnown = workspace.ops.some(
      ({ entityType, entityId }) => entityType === 'workspace' && entityId === id,
    );
    // A note that can't be sent would one day be held back as if it were the member's own edit.
    if (isKnown || role === 'viewer' || heldEdits(workspace).length > 0) return;
    const change = { entityType: 'workspace', entityId: id, patch: { name, kind } } as const;
    workspace.ops = withChanges(workspace.ops, [change], actor);
  }

  return {
    actor,
    workspaces,
    workspace: () => workspaces().find(({ id }) => id === stored.active) ?? null,

    select(id) {
      stored.active = id;
      persist();
    },

    append(workspace, changes) {
      const before = workspace.ops.length;
      workspace.ops = withChanges(workspace.ops, changes, actor);
      if (saveLater) unsaved.keep(workspace, workspace.ops.slice(before), member);
      persist();
    },

    useMemberships(organizations, userId) {
      const before = memberships;
      memberships = new Map(organizations.map(({ id, secret }) => [id, secret]));
      member = userId;
      for (const each of organizations) useMembership(each, before.get(each.id));
      if (!memberships.has(stored.active ?? '')) stored.active = workspaces()[0]?.id ?? null;
      persist();
    },

    persist,

    joinOtherWindow(text) {
      const theirs = readStore(text);
      if (theirs.workspaces.length === 0) return;
      for (const record of theirs.workspaces) {
        const mine = find(record.id);
        if (mine) joinWorkspace(mine, record, member);
        else stored.workspaces.push(record);
      }
      if (!memberships.has(stored.active ?? '')) stored.active = theirs.active;
      // A window may have written since, without what this text brought. What the storage has counts and
      // not how it is written: windows that only compare texts can answer each other without end.
      const latest = storage.getItem(STORE_KEY);
      const kept = latest === text ? theirs : readStore(latest);
      const isMissingSomething = stored.workspaces.some((mine) => {
        const record = kept.workspaces.find(({ id }) => id === mine.id);
        return !record || hasMoreThan(mine, record);
      });
      if (isMissingSomething) persist();
    },
  };
}
