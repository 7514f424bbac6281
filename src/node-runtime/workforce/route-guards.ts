import { guard } from '../http/route.js';

/** What most AI routes ask, in this order: the owner's own machine, a member, the node's own page. */
export const ownerNodeGuards = (texts: { readonly notLocal: string; readonly foreign: string }) =>
  [guard.ownerLocal(texts.notLocal), guard.aiUser, guard.origin(texts.foreign)] as const;
