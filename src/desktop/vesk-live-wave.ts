// Answers the pages' requests for the live wave: a state and sound levels, never audio or words.

import { WAVE_STATES, type WaveSnapshot, type WaveState } from '../public/common/desktop-bridge.js';
import { is } from '../public/common/shapes.js';
import { DESKTOP_PORT, HUD_PATH, isOnNode } from './addresses.js';
import type { Channels } from './channels.js';
import { isPageOf, type Sender } from './sender.js';
import {
  HISTORY_LENGTH,
  type MeterRecord,
  OWNER_FRESH_S,
  PEAKS_SCHEMA,
  type WaveTelemetry,
} from './vesk-wave-telemetry.js';
import type { DesktopWindow } from './windows.js';

const SOURCE = 'wovent-desktop-levels';
const RECORD_FRESH_MS = 2500;
const HOST_PAGES = new Set(['/', '/index.html', HUD_PATH]);
const ACTIVE_STATES = new Set(['SPEAKING', 'LISTENING', 'RECORDING']);
const Request = is.exact({ view: is.anything, state: is.anything });

const UNAVAILABLE: WaveSnapshot = {
  state: 'UNAVAILABLE',
  level: 0,
  history: [],
  meter_online: false,
  microphone_enabled: false,
  source: SOURCE,
  stale: true,
};

const clamp = (level: number): number =>
  Number.isFinite(level) ? Math.min(1, Math.max(0, level)) : 0;

export function makeVESKWaveSnapshot(
  record: MeterRecord | null,
  view: 'owner' | 'organization' = 'owner',
  requested: WaveState = 'IDLE',
): WaveSnapshot {
  const isCurrent =
    record?.schema === PEAKS_SCHEMA && Date.now() - record.receivedAt < RECORD_FRESH_MS;
  if (!isCurrent) return UNAVAILABLE;
  const owner = record.owner && record.owner.age_s < OWNER_FRESH_S ? record.owner : null;
  const isOwnerView = view === 'owner';
  const state = isOwnerView ? (owner?.state.toUpperCase() ?? 'UNAVAILABLE') : requested;
  const isActive = ACTIVE_STATES.has(state);
  const isSpeaking = state === 'SPEAKING';
  const side = isSpeaking ? record.output : record.capture;
  const isEnabled = isOwnerView ? owner?.microphone_enabled === true || isSpeaking : isActive;
  const isLive = isActive && isEnabled;
  return {
    state,
    level: isLive ? clamp(side.peak) : 0,
    history: isLive ? side.history.slice(-HISTORY_LENGTH).map(clamp) : [],
    meter_online: side.online,
    microphone_enabled: isEnabled,
    source: SOURCE,
    stale: isOwnerView && !owner,
  };
}

export function installVESKLiveWave(options: {
  readonly channels: Channels;
  readonly getMainWindow?: () => DesktopWindow | null;
  readonly getHudWindow: () => DesktopWindow | null;
  readonly telemetry: WaveTelemetry;
  readonly port?: number;
}) {
  const { channels, getMainWindow, getHudWindow, telemetry, port = DESKTOP_PORT } = options;
  let isStopped = false;

  function guard(sender: Sender): void {
    const { address } = sender;
    const isOurs = isPageOf(sender, getMainWindow?.() ?? null) || isPageOf(sender, getHudWindow());
    if (isOurs && isOnNode(address, port) && HOST_PAGES.has(new URL(address).pathname)) return;
    throw new Error('Original VESK wave telemetry is owner-local and window-restricted');
  }

  channels.handle('vesk-wave:snapshot', (sender, request = {}) => {
    guard(sender);
    if (!Request(request)) throw new Error('Invalid wave request');
    return makeVESKWaveSnapshot(
      isStopped ? null : telemetry.record(),
      request.view === 'owner' ? 'owner' : 'organization',
      WAVE_STATES.find((state) => state === request.state),
    );
  });
  channels.handle('vesk-wave:output-peak', (sender, peak) => {
    guard(sender);
    telemetry.addOutputPeak(peak);
  });

  return {
    stop(): void {
      isStopped = true;
    },
    status: () => ({ connected: telemetry.hasPeaks(), live: !isStopped, issue: telemetry.issue() }),
  };
}
