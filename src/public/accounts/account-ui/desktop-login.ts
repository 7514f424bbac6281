// What a program that shows this page may offer beyond a browser.

/** The desktop shell's remembered sign-in: a session token, sealed by the operating system. */
interface DesktopLogin {
  load(): Promise<unknown>;
  save(login: { readonly email: string; readonly token: string }): Promise<unknown>;
  clear(): Promise<unknown>;
}

const host = globalThis as {
  readonly WoventDesktopLogin?: DesktopLogin;
  readonly webkit?: {
    readonly messageHandlers?: {
      readonly woventSession?: { postMessage(message: string): void };
    };
  };
};

/** The remembered sign-in, or null outside the desktop shell. */
export const findDesktopLogin = (): DesktopLogin | null => host.WoventDesktopLogin ?? null;

/** Tells a surrounding mobile app that its member has signed out. */
export function announceSignOut(): void {
  try {
    host.webkit?.messageHandlers?.woventSession?.postMessage('logout');
  } catch {
    // An app that doesn't listen leaves the page signed out all the same.
  }
}
