// The places of the page that show the state of synchronization.

import { CHANNEL_CLOSED } from '../device-channel-client.js';
import { REALTIME_CONNECTED } from '../realtime-client.js';

export type SyncMode = 'idle' | 'ok' | 'error';

/** A step takes less. Words that came and went with each of them would only disturb. */
const USUAL_STEP_MS = 2000;
/** What is true of each step that takes longer, whether much is new or the line hangs. */
const NOT_UP_TO_DATE = 'Not up to date yet';

export type SyncStatusArea = ReturnType<typeof createSyncStatusArea>;

export function createSyncStatusArea(page: Document = document) {
  const setText =
    (id: string) =>
    (text: string): void => {
      const element = page.getElementById(id);
      // Writing the same text again would make a screen reader repeat it.
      if (element && element.textContent !== text) element.textContent = text;
    };
  const setState = setText('syncState');
  const setDetail = setText('syncDetail');
  const setPill = setText('connectivityPill');
  const setWarning = setText('syncWarning');
  let reachesNode = false;
  let hasShortcut = true;
  let waiting: ReturnType<typeof setTimeout> | undefined;

  /** A phone's rail has no room for the state. It shows these words unless this device has all that others have written. */
  function warn(state: string, mode: SyncMode): void {
    clearTimeout(waiting);
    if (mode === 'idle') waiting = setTimeout(setWarning, USUAL_STEP_MS, NOT_UP_TO_DATE);
    else setWarning(mode === 'ok' ? '' : state);
  }

  /**
   * Without the device channel a window may read "Node offline" beside "Relay connected". A note says what
   * it lacks.
   */
  const explainChannel = (): void => {
    const note = page.getElementById('syncNote');
    if (note) note.hidden = hasShortcut || !reachesNode;
  };

  return {
    /** The state line alone, for what the realtime channel reports between steps. */
    setState(text: string): void {
      setState(text);
      reachesNode = text === REALTIME_CONNECTED;
      explainChannel();
    },
    /** Says what it means that the node has refused this window the device channel. */
    missShortcut(): void {
      hasShortcut = false;
      explainChannel();
    },
    /** The detail line alone, for what the device channel reports between steps. */
    setDetail(text: string): void {
      setDetail(text);
      hasShortcut = text !== CHANNEL_CLOSED;
      explainChannel();
    },
    /** The result of a step: the state line, the pill that repeats it, the detail line and the dot. */
    setSync(state: string, detail: string, mode: SyncMode): void {
      setState(state);
      setDetail(detail);
      // While a step runs, nothing new is known.
      if (mode !== 'idle') reachesNode = mode === 'ok';
      explainChannel();
      setPill(state);
      warn(state, mode);
      page.getElementById('syncDot')?.setAttribute('data-mode', mode);
    },
  };
}
