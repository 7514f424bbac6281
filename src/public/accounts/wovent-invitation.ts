// Invitations as people pass them on: a bare code, a code with its prefix, or a link whose fragment
// carries it. A fragment never reaches a server, so no log on the way learns the code.

const INVITATION_PATTERN = /^WVN-[\w-]{43}$/;
const TEXT_PREFIX = 'WOVENT-INVITE:';

/** Whether a text is a whole invitation code and nothing else. */
export const isInvitationCode = (text: string): boolean => INVITATION_PATTERN.test(text);

const parseUrl = (text: string): URL | null => (URL.canParse(text) ? new URL(text) : null);

/**
 * The code in what somebody typed, pasted or opened, or null. With a trusted origin, only a link to
 * that origin counts.
 */
export function parseWoventInvitation(raw: unknown, trustedOrigin?: string): string | null {
  const text = typeof raw === 'string' ? raw.trim() : '';
  const bare = text.startsWith(TEXT_PREFIX) ? text.slice(TEXT_PREFIX.length) : text;
  if (isInvitationCode(bare)) return bare;

  const link = parseUrl(text);
  if (link?.protocol !== 'https:' || link.username || link.password || link.search) return null;
  if (trustedOrigin !== undefined && parseUrl(trustedOrigin)?.origin !== link.origin) return null;
  const parameters = new URLSearchParams(link.hash.slice(1));
  if ([...parameters.keys()].some((name) => name !== 'invite')) return null;
  const code = parameters.get('invite') ?? '';
  return isInvitationCode(code) ? code : null;
}

/** The link that a QR code carries. Fails when phones elsewhere could not open it safely. */
export function invitationQRPayload(code: string, origin: string): string {
  if (!isInvitationCode(code)) {
    throw new Error('Server did not issue a valid single-use invitation');
  }
  const link = parseUrl(origin);
  if (!link) throw new Error('Wovent HTTPS service is not configured');
  const isSharedService =
    link.protocol === 'https:' &&
    !link.username &&
    !link.password &&
    link.pathname === '/' &&
    !link.search &&
    !link.hash;
  if (!isSharedService) {
    throw new Error(
      'A trusted shared HTTPS Wovent service is required for scannable invitation links',
    );
  }
  link.hash = `invite=${encodeURIComponent(code)}`;
  return link.href;
}
