// The functions that a desktop program offers to the pages in its windows. The pages and the
// desktop programs take their types from here, so this module uses neither the browser's API nor
// Node's.

export const WAVE_STATES = [
  'IDLE',
  'LISTENING',
  'SPEAKING',
  'THINKING',
  'MUTED',
  'RECORDING',
] as const;
export type WaveState = (typeof WAVE_STATES)[number];

export type WaveRequest =
  { readonly view: 'owner' } | { readonly view: 'organization'; readonly state: WaveState };

/** Sound levels from 0 to 1; never audio or words. */
export interface WaveSnapshot {
  /** The owner's own voice program may report states beyond `WaveState`. */
  readonly state: string;
  readonly level: number;
  /** Oldest first. */
  readonly history: readonly number[];
  readonly meter_online: boolean;
  readonly microphone_enabled: boolean;
  readonly prompt?: string;
  readonly source?: string;
  readonly stale?: boolean;
}

/**
 * While a page plays VESK's voice, it dispatches this event on its document about twelve times a
 * second. Its `detail` is the peak since the last one, a number from 0 to 1.
 */
export const OUTPUT_PEAK_EVENT = 'wovent:vesk-output-peak';

export interface RecognizerEvent {
  /** "ready", "speech", "error" or "stopped"; pages pass over any other. */
  readonly event: string;
  readonly text: string;
  readonly confidence: number;
  readonly error_type: string;
}

export type RecognizerStart =
  | { readonly started: true; readonly backend: string }
  | { readonly started: false; readonly reason: string };

interface HudRequest {
  readonly token: string;
  readonly organizationId: string;
}

export interface HudOpened {
  readonly opened: true;
  readonly organizationId: string;
  readonly existing: boolean;
}

export interface HudClosed {
  readonly opened: false;
  readonly closed: true;
  readonly organizationId: string;
}

type Unsubscribe = () => void;

export interface VeskDesktop {
  openHud(request: HudRequest): Promise<HudOpened>;
  toggleHud(request: HudRequest): Promise<HudOpened | HudClosed>;
  closeWindow(): Promise<{ readonly closed: true }>;
  onHudState(listener: (isOpen: boolean) => void): Unsubscribe;
  readLinkedOrganization(): Promise<string | null>;
  readSessionToken(): Promise<string | null>;
  saveSessionToken(token: string): Promise<{ readonly stored: boolean; readonly reason?: string }>;
  clearSessionToken(): Promise<{ readonly cleared: true }>;
  startASR(): Promise<RecognizerStart>;
  stopASR(): Promise<{ readonly stopped: true }>;
  waveSnapshot(request: WaveRequest): Promise<WaveSnapshot>;
  /** The bytes of a WAV file. */
  approvedWakeAudio(): Promise<Uint8Array>;
  onASREvent(listener: (event: RecognizerEvent) => void): Unsubscribe;
}

interface DesktopEdit {
  /** Pastes into the focused field. */
  paste(): Promise<true>;
}

export interface SavedLogin {
  readonly remembered: true;
  readonly email: string;
  readonly expiresAt: number;
}

export type RememberedLogin =
  | (SavedLogin & { readonly token: string })
  | {
      readonly remembered: false;
      readonly email?: string;
      readonly expired?: true;
      readonly secureStorageUnavailable?: true;
    };

/** The program's protected store for a sign-in that outlives the window. */
interface DesktopLogin {
  load(): Promise<RememberedLogin>;
  save(login: { readonly email: string; readonly token: string }): Promise<SavedLogin>;
  clear(): Promise<{ readonly remembered: false }>;
}

/** The objects on the global scope of a window's top page. */
export interface DesktopBridge {
  readonly VeskDesktop: VeskDesktop;
  readonly WoventDesktopEdit: DesktopEdit;
  readonly WoventDesktopLogin: DesktopLogin;
}

const host = globalThis as Partial<DesktopBridge>;

/** Null in a plain browser. An older program may lack operations, so pages check for each. */
export const findVeskDesktop = (): Partial<VeskDesktop> | null => host.VeskDesktop ?? null;

export const findDesktopEdit = (): Partial<DesktopEdit> | null => host.WoventDesktopEdit ?? null;

export const findDesktopLogin = (): DesktopLogin | null => host.WoventDesktopLogin ?? null;
