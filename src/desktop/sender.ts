import type { DesktopWindow } from './windows.js';

/** Who asks, as the browser reports it. Nothing here comes from the page's own message. */
export interface Sender {
  readonly window: DesktopWindow;
  readonly isTopFrame: boolean;
  /**
   * The address of the asking frame, or the empty text when it doesn't match the origin of the
   * script that asks.
   */
  readonly address: string;
}

export const isPageOf = (sender: Sender, window: DesktopWindow | null): boolean =>
  sender.isTopFrame && sender.window === window;
