// The parent page's side of the live wave: decides what each frame may see and answers its requests.
// Only a state and sound levels ever cross into a frame.

import {
  findVeskDesktop,
  type WaveRequest,
  type WaveSnapshot,
  type WaveState,
} from '../common/desktop-bridge.js';
import { fieldsOf } from '../common/fields.js';
import { emptySnapshot, REQUEST_CHANNEL, RESPONSE_CHANNEL } from './vesk-original-wave/protocol.js';

interface WaveOptions {
  readonly mode?: WaveRequest['view'] | (() => WaveRequest['view']);
  readonly organizationId?: () => string | undefined;
  readonly state?: () => WaveState;
  /** Whether the organization view may be shown. */
  readonly allowed?: () => boolean;
  readonly allowOwner?: () => boolean;
  /** Told of each snapshot that the frame gets. */
  readonly onSnapshot?: (snapshot: WaveSnapshot) => void;
}

const registrations = new Map<HTMLIFrameElement, WaveOptions>();

/** What to ask the desktop program for, or null when the frame may not see its view. */
function permittedRequest(options: WaveOptions): WaveRequest | null {
  const { mode, organizationId, state, allowed, allowOwner } = options;
  const view = typeof mode === 'function' ? mode() : mode;
  if (view === 'owner') return allowOwner?.() === true ? { view } : null;
  if (!organizationId?.() || allowed?.() !== true) return null;
  return { view: 'organization', state: state?.() ?? 'IDLE' };
}

async function answer(frame: HTMLIFrameElement, options: WaveOptions, id: unknown): Promise<void> {
  const organizationId = options.organizationId?.();
  const request = permittedRequest(options);
  const asked = request ? findVeskDesktop()?.waveSnapshot?.(request) : undefined;
  const snapshot = (await asked?.catch(() => null)) ?? emptySnapshot('IDLE');
  if (options.organizationId?.() !== organizationId) return;
  options.onSnapshot?.(snapshot);
  frame.contentWindow?.postMessage({ channel: RESPONSE_CHANNEL, id, snapshot }, location.origin);
}

function onMessage({ origin, source, data }: MessageEvent): void {
  const { channel, id } = fieldsOf(data);
  if (origin !== location.origin || channel !== REQUEST_CHANNEL || !Number.isInteger(id)) return;
  for (const [frame, options] of registrations) {
    if (source && frame.contentWindow === source) void answer(frame, options, id);
  }
}

/** Shows the wave in a frame. Returns the function that takes it out again. */
export function mountOriginalVESKWave(
  frame: Element | null,
  options: WaveOptions = {},
): () => void {
  if (!(frame instanceof HTMLIFrameElement)) {
    throw new Error('A dedicated VESK wave frame is required');
  }
  const registration = { ...options };
  registrations.set(frame, registration);
  addEventListener('message', onMessage);
  frame.src = './vesk-original-wave.html';
  return () => {
    if (registrations.get(frame) !== registration) return;
    registrations.delete(frame);
    frame.removeAttribute('src');
    if (registrations.size === 0) removeEventListener('message', onMessage);
  };
}
