import type { AccountApi, LocalWorkspace, Say } from '../ui/page.js';

/** What chats and meetings get from the page around them. */
export interface Surroundings {
  readonly workspace: () => LocalWorkspace | null;
  readonly account: () => AccountApi;
  readonly notify: Say;
  /** Asks for the page to be drawn again. */
  readonly onUpdated: () => void;
}

/** One member in one organization. */
export interface Owner {
  readonly orgId: string;
  readonly userId: string;
}

/** Who works where at this moment; an id is empty while there is none. */
export const currentOwner = ({ workspace, account }: Surroundings): Owner => ({
  orgId: workspace()?.id ?? '',
  userId: account().user?.id ?? '',
});
