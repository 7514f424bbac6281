// What members keep on the node besides their organization's log: private records, documents and
// messages.

import { createDocumentStore } from '../node-runtime/documents/document-store.js';
import {
  createMessengerRoutes,
  createMessengerStore,
} from '../node-runtime/messenger/member-messenger.js';
import {
  createPrivateVault,
  createPrivateVaultRoutes,
} from '../node-runtime/vault/private-vault.js';
import type { Core } from './core.js';

export function assembleStores({ root, accounts, notify }: Core) {
  const authorize = accounts.authorizePrivateVault;
  const vault = createPrivateVault({ root, authorize });
  const documents = createDocumentStore(
    root,
    accounts.authorizeDocumentService,
    authorize,
    accounts.currentWorkspaceEncryptionSecret,
  );
  const messenger = createMessengerStore({
    root,
    authorize,
    notify: (organizationId) => notify(organizationId, -1),
  });

  return {
    documents,
    routes: {
      messenger: createMessengerRoutes(messenger),
      vault: createPrivateVaultRoutes(vault),
      documents: documents.routes,
    },
  };
}

export type Stores = ReturnType<typeof assembleStores>;
