// Command-line switches that turn off what a browser offers beyond showing our pages. The page
// tests start their browser with the same switches.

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
  // Features that contact other machines.
  'AimEnabled LensOverlay MediaRouter NetworkTimeServiceQuerying OptimizationHints',
  'PreconnectToSearch AutofillServerCommunication Translate',
].flatMap((names) => names.split(' '));
