// What the page hands each of its modules. None of them holds the workspace: they read the active
// one through these functions, and whatever they write passes the guards of their own `commit`.

import { getWorkspaceKey } from '../log/crypto.js';
import type { AccountApi, Page } from '../ui/page.js';
import { createCommits } from './callbacks/commits.js';
import { createObservedWrites } from './callbacks/observed-writes.js';
import { createVoiceCallbacks } from './callbacks/voice.js';
import type { PageModules } from './modules.js';

export function createCallbacks(page: Page, modules: PageModules, currentPage: () => string) {
  const { workspace, account, role: getRole, toast: notify, setPage, catchUp } = page;
  const commits = createCommits(page);
  const observed = createObservedWrites(page, modules);
  const getUser = () => account().user;
  const getToken = () => account().token;

  const request: AccountApi['request'] = (...call) => account().request(...call);
  const signedInRequest =
    (refusal: string): AccountApi['request'] =>
    async (...call) => {
      if (!getUser()) throw new Error(refusal);
      return request(...call);
    };
  const renderOn =
    (...keys: readonly string[]) =>
    (): void => {
      if (keys.includes(currentPage())) page.render();
    };

  const voice = createVoiceCallbacks(page, modules, request);

  return {
    messenger: {
      workspace,
      account,
      notify,
      commit: commits.messenger,
      onUpdated: renderOn('messenger'),
    },
    documentControl: {
      workspace,
      account,
      async getKey() {
        const active = workspace();
        if (!active) throw new Error('Organization sign-in required');
        return getWorkspaceKey(active.secret);
      },
      notify,
      setPage,
      onDocumentActivity: observed.onDocumentActivity,
      onDocumentRemoved: observed.onDocumentRemoved,
      commit: commits.quiet,
      onUpdated: renderOn('documents'),
    },
    templateLibrary: {
      workspace,
      account,
      notify,
      setPage,
      commit: commits.quiet,
      onUpdated: renderOn('templates'),
    },
    workTools: {
      workspace,
      account,
      commit: observed.sheetCommit,
      commitBatch: observed.sheetBatch,
      catchUp,
      onUpdated: renderOn('spreadsheets', 'forms'),
      notify,
      setPage,
    },
    aiBridge: {
      workspace,
      account,
      notify,
      commit: commits.bridge,
      onUpdated: renderOn('aibridge'),
    },
    vault: {
      workspace,
      account,
      request: signedInRequest('Sign-in required'),
      notify,
      onUpdated: renderOn('protected'),
    },
    workforce: {
      workspace,
      account,
      commit: commits.quiet,
      commitBatch: commits.companyBatch,
      refreshRole: async () => account().checkMemberships({ atOnce: true }),
      getRole,
      notify,
      setPage,
      request,
      catchUp,
      onUpdated: renderOn('workforce'),
    },
    livePanel: {
      workspace,
      account,
      request: signedInRequest('Corporate account sign-in required'),
      commit: commits.strict('Organization required'),
      commitAll: commits.several('Organization required'),
      catchUp,
      getRole,
      notify,
      setPage,
      onGrantsChanged: () => modules.workforce?.onGrantsChanged(),
    },
    reports: {
      workspace,
      getRole,
      getUser,
      token: getToken,
      request,
      commit: commits.strict('Organization required for a VESK report'),
      catchUp,
      notify,
      setPage,
    },
    coach: {
      getContext() {
        const [user, active, memberRole] = [getUser(), workspace(), getRole()];
        if (!user || !active || memberRole === '') return null;
        const { id: organizationId, name: organizationName } = active;
        return { organizationId, organizationName, userId: user.id, memberRole };
      },
      request,
      notify,
      findDelivered: voice.findDelivered,
    },
    assistant: {
      getOrganizations: () => account().organizations,
      getWorkspace: workspace,
      account,
      getToken,
      request,
      notify,
      ...voice,
    },
  };
}
