// Messages to a mobile app that shows this page.

const host = globalThis as {
  readonly webkit?: {
    readonly messageHandlers?: {
      readonly woventSession?: { postMessage(message: string): void };
    };
  };
};

/** Tells a surrounding mobile app that its member has signed out. */
export function announceSignOut(): void {
  try {
    host.webkit?.messageHandlers?.woventSession?.postMessage('logout');
  } catch {
    // It doesn't matter when the app can't be told: the page is signed out all the same.
  }
}
