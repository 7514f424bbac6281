// The messenger's relay: keeps each organization's devices (public keys only) and its signed,
// encrypted messages, and hands a message to its participants. It can read none of them.

export { validateMessengerPayload } from './member-messenger/bodies.js';
export { createMessengerRoutes } from './member-messenger/routes.js';
export { createMessengerStore } from './member-messenger/store.js';
