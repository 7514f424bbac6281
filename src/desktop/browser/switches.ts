// How a browser is told to be no more than a window. The page tests start theirs in the same way.

export const QUIET_SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
];

export const UNUSED_FEATURES = [
  // Parts of the browser's own window, which cost more time than the page.
  'InitialWebUI WebUIReloadButton WebUIOmniboxPopup WebUIOmniboxAimPopup WebUIOmniboxFullPopup',
  'SpareRendererForSitePerProcess',
  // What talks to other machines.
  'AimEnabled LensOverlay MediaRouter NetworkTimeServiceQuerying OptimizationHints',
  'PreconnectToSearch AutofillServerCommunication Translate',
].flatMap((names) => names.split(' '));
