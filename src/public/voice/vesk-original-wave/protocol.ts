// How the wave's renderer, the bridge in its frame and the host in the parent page reach each other.

import type { WaveSnapshot } from '../../common/desktop-bridge.js';

export const REQUEST_CHANNEL = 'vesk.wave.snapshot';
export const RESPONSE_CHANNEL = 'vesk.wave.response';

/** The global name of the renderer's host object. */
export const HOST_NAME = 'veskWaveHost';

export interface WaveApi {
  get_snapshot(): Promise<unknown>;
  quit_app(): Promise<unknown>;
}

export const emptySnapshot = (state: 'IDLE' | 'UNAVAILABLE'): WaveSnapshot => ({
  state,
  level: 0,
  history: [],
  meter_online: false,
  microphone_enabled: false,
});
