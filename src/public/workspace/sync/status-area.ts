// The places of the page that show the state of synchronization.

export type SyncMode = 'idle' | 'ok' | 'error';

export interface SyncStatusArea {
  /** The result of a step: the state line, the pill that repeats it, the detail line and the dot. */
  setSync(state: string, detail: string, mode: SyncMode): void;
  /** The state line alone, for what the realtime channel reports between steps. */
  setState(text: string): void;
  /** The detail line alone, for what the device channel reports between steps. */
  setDetail(text: string): void;
}

export function createSyncStatusArea(page: Document = document): SyncStatusArea {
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
  return {
    setState,
    setDetail,
    setSync(state, detail, mode) {
      setState(state);
      setDetail(detail);
      setPill(state);
      page.getElementById('syncDot')?.setAttribute('data-mode', mode);
    },
  };
}
