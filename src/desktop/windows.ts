// All that the programs know of the browser behind their windows.

import type { Pushes } from './channel-table.js';

/** Data and no function, because the page's own process has to decide at once. */
export type AddressRule = { readonly prefix: string } | { readonly exact: string } | null;

/** Also runs inside the pages, so it refers to nothing around it. */
export const isAllowed = (rule: AddressRule, address: string): boolean =>
  rule !== null && ('exact' in rule ? address === rule.exact : address.startsWith(rule.prefix));

export interface WindowOptions {
  /** The title until the page has loaded, which then sets its own. */
  readonly title: string;
  readonly width: number;
  readonly height: number;
  /** Whether width and height are those of the page or of the window with its title bar. */
  readonly sizeOf: 'page' | 'window';
  /** Where the page may navigate. It can never open a window. */
  readonly staysOn: AddressRule;
  /** Hears of what the page wanted to open in a new window, or to navigate to, and was refused. */
  readonly onRefused?: (address: string, wish: 'window' | 'navigation') => void;
  /** Hears that the window's page has crashed or made way for another, as in a reload. */
  readonly onPageGone?: (window: DesktopWindow) => void;
}

export interface DesktopWindow {
  /** Completes when the page has loaded. The window's history begins anew with it. */
  load(address: string): Promise<void>;
  /** Restores the window when it is minimized, and gives it the focus. */
  raise(): Promise<void>;
  /** The browser's own command: the clipboard's text never comes through this process. */
  paste(): Promise<void>;
  push<Channel extends keyof Pushes>(channel: Channel, value: Pushes[Channel]): void;
  close(): Promise<void>;
  /** Completes when the window is gone, whoever closed it. */
  readonly closed: Promise<void>;
}

export interface WindowFactory {
  /** An empty window with the page bridge and its guards in place. */
  open(options: WindowOptions): Promise<DesktopWindow>;
  /** Grants microphone and camera to an origin and refuses it all else; null refuses everything. */
  allowOnlyCapture(origin: string | null): Promise<void>;
}

export const VOICE_WINDOW = { title: 'VESK', width: 412, height: 484, sizeOf: 'page' } as const;
