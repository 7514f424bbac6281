// Where the desktop programs find their node and its pages.

export const DESKTOP_PORT = 4177;
export const HUD_PATH = '/vesk-standalone.html';

export const nodeBase = (port: number): string => `http://127.0.0.1:${port}`;
/** Ends with a slash, so that no address of another port or host can begin with it. */
export const nodeRoot = (port: number): string => `${nodeBase(port)}/`;
export const hudAddress = (port: number): string => `${nodeBase(port)}${HUD_PATH}`;

export const isOnNode = (address: string, port: number): boolean =>
  address.startsWith(nodeRoot(port));
