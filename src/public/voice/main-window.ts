// Between the main window and the voice window: the main window says for which organization it works, and in the
// desktop program the voice window follows each change. In every browser it also signs out with its member.

import { type Infer, is } from '../common/shapes.js';

const CHANNEL_NAME = 'wovent:main-window-v1';

const isWorkplace = is.object({ userId: is.text(), organizationId: is.text() });
type Workplace = Infer<typeof isWorkplace>;
const isFarewell = is.object({ signedOut: is.text() });

const openChannel = (): BroadcastChannel | null =>
  typeof BroadcastChannel === 'function' ? new BroadcastChannel(CHANNEL_NAME) : null;

// oxlint-disable unicorn/require-post-message-target-origin -- a channel has one origin

/**
 * Returns the function that tells the voice window of a change.
 *
 * @param workplace with empty ids for nobody, or for no organization
 */
export function announceWorkplace(workplace: () => Workplace): () => void {
  const channel = openChannel();
  // A page that has just loaded doesn't know yet who is signed in.
  let member = '';
  const announce = (): void => {
    const current = workplace();
    if (member && member !== current.userId) channel?.postMessage({ signedOut: member });
    member = current.userId;
    if (current.userId && current.organizationId) channel?.postMessage(current);
  };
  // A voice window that has just loaded asks, since it may have missed a change.
  channel?.addEventListener('message', ({ data }) => {
    if (data === 'where') announce();
  });
  announce();
  return announce;
}

export function followWorkplace(
  follow: (workplace: Workplace) => void,
  leave: (userId: string) => void,
): void {
  const channel = openChannel();
  channel?.addEventListener('message', ({ data }) => {
    if (isWorkplace(data)) follow(data);
    else if (isFarewell(data)) leave(data.signedOut);
  });
  channel?.postMessage('where');
}
