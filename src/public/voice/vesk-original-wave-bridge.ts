// Gives the wave's renderer its host object. A frame has no access to the desktop program's
// functions, so it asks its parent page.

import { fieldsOf } from '../common/fields.js';
import {
  emptySnapshot,
  HOST_NAME,
  REQUEST_CHANNEL,
  RESPONSE_CHANNEL,
  type WaveApi,
} from './vesk-original-wave/protocol.js';

const MOST_PENDING = 2;
const PATIENCE_MS = 1400;

const pending = new Map<unknown, (snapshot: unknown) => void>();
let lastId = 0;

const api: WaveApi = {
  async get_snapshot() {
    if (parent === window || pending.size >= MOST_PENDING) return emptySnapshot('UNAVAILABLE');
    lastId += 1;
    const id = lastId;
    return new Promise((resolve) => {
      const timer = setTimeout(complete, PATIENCE_MS, emptySnapshot('UNAVAILABLE'));
      function complete(snapshot: unknown): void {
        clearTimeout(timer);
        pending.delete(id);
        resolve(snapshot);
      }
      pending.set(id, complete);
      parent.postMessage({ channel: REQUEST_CHANNEL, id }, location.origin);
    });
  },
  quit_app: async () => ({ ok: false, reason: 'Embedded wave cannot close owner VESK' }),
};

addEventListener('message', ({ source, origin, data }) => {
  const { channel, id, snapshot } = fieldsOf(data);
  if (source !== parent || origin !== location.origin || channel !== RESPONSE_CHANNEL) return;
  pending.get(id)?.(snapshot);
});

Object.defineProperty(globalThis, HOST_NAME, { value: Object.freeze({ api: Object.freeze(api) }) });
