import type { Route } from '../../node-runtime/http/route.js';
import { createRouteTable, type Gatekeepers } from '../../node-runtime/http/route-table.js';

const unexpected = (): never => {
  throw new Error('The test gave no gatekeeper for this guard');
};

/** A table of some rows alone, with the gatekeepers that their guards need. */
export const tableOf = (routes: readonly Route[], gatekeepers: Partial<Gatekeepers> = {}) =>
  createRouteTable(routes, {
    authorizeAIManager: unexpected,
    authorizePrivateVault: unexpected,
    localOwnerRequest: unexpected,
    ...gatekeepers,
  });
