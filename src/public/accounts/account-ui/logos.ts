// The logos of the account's organizations, as the node's members-only store hands them out.

import { bearer, send } from '../../ui/node-calls.js';
import { isShowable, LOGO_MAX_BYTES } from './logo-size.js';
import type { Session } from './session.js';

export const LOGO_TYPES: ReadonlySet<string> = new Set(['image/png', 'image/jpeg', 'image/webp']);

export interface Logo {
  /** The image's object URL, which is valid in this page only. */
  readonly uri: string;
  readonly type: string;
}

export type Logos = ReturnType<typeof createLogos>;

export function createLogos(session: Session) {
  /** The logos that are loaded or being loaded. A missing one is requested again each time. */
  const known = new Map<string, Promise<Logo | null>>();

  async function load(organizationId: string): Promise<Logo | null> {
    const response = await send(`/api/orgs/${organizationId}/logo`, {
      headers: bearer(session.token),
    });
    if (response.status === 404) return null;
    if (!response.ok) {
      throw new Error(`Organization brand image unavailable: ${response.status}`);
    }
    const image = await response.blob();
    const isSmall = LOGO_TYPES.has(image.type) && image.size <= LOGO_MAX_BYTES;
    if (!isSmall || !(await isShowable(image))) {
      throw new Error('Organization logo type or size invalid');
    }
    return { uri: URL.createObjectURL(image), type: image.type };
  }

  function release(organizationId: string): void {
    const logo = known.get(organizationId);
    known.delete(organizationId);
    logo?.then(
      (loaded) => loaded && URL.revokeObjectURL(loaded.uri),
      () => undefined,
    );
  }

  return {
    async fetchOrgLogo(organizationId: string, refresh = false): Promise<Logo | null> {
      if (refresh) release(organizationId);
      const before = known.get(organizationId);
      if (before) return before;
      const isMember = session.organizations.some(({ id }) => id === organizationId);
      if (!session.token || !isMember) return null;

      const logo = load(organizationId);
      known.set(organizationId, logo);
      let loaded: Logo | null = null;
      try {
        loaded = await logo;
        return loaded;
      } finally {
        if (!loaded && known.get(organizationId) === logo) known.delete(organizationId);
      }
    },
    clear(): void {
      for (const organizationId of known.keys()) release(organizationId);
    },
  };
}
