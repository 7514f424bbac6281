// Lets a voice window tell the other windows of the browser whether its organization's assistant is
// listening, thinking or speaking.

import { is } from '../common/shapes.js';

const CHANNEL_NAME = 'wovent:vesk:org-wave-v1';
const MESSAGE_KIND = 'vesk-org-wave-mode';
/** An active window repeats itself this often, so that one which went away is noticed. */
const PULSE_MS = 900;
const LIVE_MS = 3500;

const STATES = ['IDLE', 'LISTENING', 'THINKING', 'SPEAKING'] as const;
export type VoiceState = (typeof STATES)[number];

const isMessage = is.object({
  channel: is.oneOf(MESSAGE_KIND),
  organizationId: is.text(),
  state: is.oneOf(...STATES),
});

const openChannel = (): BroadcastChannel | null =>
  typeof BroadcastChannel === 'function' ? new BroadcastChannel(CHANNEL_NAME) : null;

export function announceOrganizationVoice(
  organizationId: () => string | undefined,
  state: () => VoiceState,
) {
  let channel = openChannel();
  function announce(): void {
    if (!organizationId()) return;
    const message = { channel: MESSAGE_KIND, organizationId: organizationId(), state: state() };
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has one origin
    channel?.postMessage(message);
  }
  const pulse = setInterval(() => {
    if (state() !== 'IDLE') announce();
  }, PULSE_MS);
  return {
    announce,
    close(): void {
      clearInterval(pulse);
      channel?.close();
      channel = null;
    },
  };
}

/**
 * Makes the function that returns an organization's state. It is "IDLE" unless a voice window has
 * reported another one in the last seconds.
 */
export function followOrganizationVoice(): (organizationId: string | undefined) => VoiceState {
  let currentVoice = { organizationId: '', state: 'IDLE' as VoiceState, at: 0 };
  openChannel()?.addEventListener('message', ({ data }) => {
    if (isMessage(data)) currentVoice = { ...data, at: Date.now() };
  });
  return (organizationId) =>
    currentVoice.organizationId === organizationId && Date.now() - currentVoice.at < LIVE_MS
      ? currentVoice.state
      : 'IDLE';
}
