// Protected records: kept on the node, apart from the shared workspace and its key, and readable
// only by the members named on each. The node holds the master key, so this is encryption at rest
// and not end to end.

export { createPrivateVaultRoutes } from './private-vault/routes.js';
export { createPrivateVault } from './private-vault/service.js';
