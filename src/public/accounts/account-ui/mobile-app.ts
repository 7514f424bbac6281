// What a mobile app that shows this page wants to know.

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
    // An app that doesn't listen leaves the page signed out all the same.
  }
}
