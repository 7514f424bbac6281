// The work coach, with what it needs of the page.

import { type ContextHUD, mountVESKContextHUD } from '../vesk-context-hud.js';
import type { Page } from './page.js';

export const createCoach = (page: Page): ContextHUD =>
  mountVESKContextHUD({
    getContext() {
      const user = page.account()?.user;
      const workspace = page.workspace();
      if (!user || !workspace) return null;
      return {
        organizationId: workspace.id,
        organizationName: workspace.name,
        userId: user.id,
        memberRole: page.role(),
      };
    },
    request: async (path, method, body) => page.account()?.request(path, method, body),
    notify: page.toast,
  });
