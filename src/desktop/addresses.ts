// Where the desktop programs find their node and its pages.

export const DESKTOP_PORT = 4177;
export const HUD_PATH = '/vesk-standalone.html';

export const nodeBase = (port: number): string => `http://127.0.0.1:${port}`;
/** With its slash: without, the address of another port or host could begin with it too. */
export const nodeRoot = (port: number): string => `${nodeBase(port)}/`;
export const hudAddress = (port: number): string => `${nodeBase(port)}${HUD_PATH}`;

export const isOnNode = (address: string, port: number): boolean =>
  address.startsWith(nodeRoot(port));
