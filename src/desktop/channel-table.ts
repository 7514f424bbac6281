// Which operation of the page bridge travels on which channel. The bridge is built from this table
// and the programs' handlers are typed from it, so the two ends cannot drift apart.

import type { DesktopBridge, RecognizerEvent } from '../public/common/desktop-bridge.js';

type RequestsOf<Offer> = {
  [Name in keyof Offer as Offer[Name] extends (...args: never) => Promise<unknown>
    ? Name
    : never]: string;
};

const REQUESTS = {
  WoventDesktopEdit: { paste: 'wovent-edit:paste' },
  WoventDesktopLogin: {
    load: 'wovent-remember:load',
    save: 'wovent-remember:save',
    clear: 'wovent-remember:clear',
  },
  VeskDesktop: {
    openHud: 'vesk-hud:open',
    toggleHud: 'vesk-hud:toggle',
    closeWindow: 'vesk-hud:window-close',
    readLinkedOrganization: 'vesk-hud:selected-org',
    readSessionToken: 'vesk-hud:session-read',
    saveSessionToken: 'vesk-hud:session-save',
    clearSessionToken: 'vesk-hud:session-clear',
    startASR: 'vesk-hud:asr-start',
    stopASR: 'vesk-hud:asr-stop',
    waveSnapshot: 'vesk-wave:snapshot',
    approvedWakeAudio: 'vesk-hud:approved-wake',
  },
} as const satisfies { [Name in keyof DesktopBridge]: RequestsOf<DesktopBridge[Name]> };

/** The messages that a program sends to its pages on its own account. */
export interface Pushes {
  'vesk-hud:state': { readonly opened: boolean };
  'vesk-hud:asr-event': RecognizerEvent;
}

export const CHANNEL_TABLE = {
  requests: REQUESTS,
  pushes: { onHudState: 'vesk-hud:state', onASREvent: 'vesk-hud:asr-event' },
  /**
   * Carries the sound levels that the page's audio player announces. The bridge itself sends these.
   */
  outputPeak: 'vesk-wave:output-peak',
} as const satisfies { pushes: Record<string, keyof Pushes>; [other: string]: unknown };

type ResultsOf<Offer, Channels> = {
  [Name in keyof Channels & keyof Offer as Channels[Name] & string]: Offer[Name] extends (
    ...args: never
  ) => Promise<infer Result>
    ? Result
    : never;
};
type ResultsFor<Name extends keyof DesktopBridge> = ResultsOf<
  DesktopBridge[Name],
  (typeof REQUESTS)[Name]
>;

/** What the handler of each channel answers. */
export type Results = ResultsFor<'WoventDesktopEdit'> &
  ResultsFor<'WoventDesktopLogin'> &
  ResultsFor<'VeskDesktop'> &
  Record<typeof CHANNEL_TABLE.outputPeak, void>;
