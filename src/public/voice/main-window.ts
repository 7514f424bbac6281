// Between the two windows of the desktop program: the main window says for which organization it works,
// and the voice window follows each change.

import { type Infer, is } from '../common/shapes.js';

const CHANNEL_NAME = 'wovent:main-window-v1';

const isWorkplace = is.object({ userId: is.text(), organizationId: is.text() });
type Workplace = Infer<typeof isWorkplace>;

const openChannel = (): BroadcastChannel | null =>
  typeof BroadcastChannel === 'function' ? new BroadcastChannel(CHANNEL_NAME) : null;

// oxlint-disable unicorn/require-post-message-target-origin -- a channel has one origin

/** Returns the function that tells the voice window of a change. */
export function announceWorkplace(workplace: () => Workplace | null): () => void {
  const channel = openChannel();
  const announce = (): void => {
    const current = workplace();
    if (current) channel?.postMessage(current);
  };
  // A voice window that has just loaded asks, since it may have missed a change.
  channel?.addEventListener('message', ({ data }) => {
    if (data === 'where') announce();
  });
  announce();
  return announce;
}

export function followWorkplace(follow: (workplace: Workplace) => void): void {
  const channel = openChannel();
  channel?.addEventListener('message', ({ data }) => {
    if (isWorkplace(data)) follow(data);
  });
  channel?.postMessage('where');
}
