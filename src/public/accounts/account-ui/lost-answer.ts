// Requests that bring their member an organization. When the connection is lost, nobody knows whether the
// node has carried one out. Repeating it would found a second organization of the same name, which nobody
// can delete, or find the invitation used up.

import { statusOf } from '../../ui/node-calls.js';
import type { OrganizationView } from '../../ui/page.js';
import { rememberAccount } from '../../ui/same-member.js';
import type { Session } from './session.js';

interface OrganizationRequest {
  /** The name of the new organization, or the invitation. */
  readonly asked: string;
  /** Whether an organization that the member didn't have before can be the one that was asked for. */
  readonly brings: (organization: OrganizationView) => boolean;
  readonly send: () => Promise<OrganizationView>;
  /** What has to be done before the organization is shown. */
  readonly prepare?: (organization: OrganizationView) => Promise<unknown>;
}

/** Makes the function that completes with the organization, and adds it to the memberships. */
export function createOrganizationRequests(
  session: Session,
): (request: OrganizationRequest) => Promise<OrganizationView> {
  let unfinished: (OrganizationRequest & { readonly earlier: ReadonlySet<string> }) | null = null;
  let isSameAccount = (): boolean => true;

  /** What the last request has brought after all. */
  async function findLate(): Promise<OrganizationView | undefined> {
    if (!unfinished) return undefined;
    const { earlier, brings } = unfinished;
    const { organizations } = await session.read();
    return organizations.find((each) => !earlier.has(each.id) && brings(each));
  }

  function forgetRefused(error: unknown): never {
    const status = statusOf(error);
    if (status >= 400 && status < 500) unfinished = null;
    throw error;
  }

  function finish(organization: OrganizationView): void {
    // Somebody else may have signed in.
    if (!isSameAccount()) throw new Error('Your signed-in session changed');
    unfinished = null;
    session.add(organization);
  }

  return async (request) => {
    if (!isSameAccount()) unfinished = null;
    isSameAccount = rememberAccount(() => session);
    const late = await findLate();
    if (late && unfinished?.asked !== request.asked) {
      finish(late);
      throw new Error(
        `Your last try has worked after all: “${late.name}” is among your organizations now. Press again if you want this one as well.`,
      );
    }
    if (!late) {
      unfinished = { ...request, earlier: new Set(session.organizations.map(({ id }) => id)) };
    }
    const organization = late ?? (await request.send().catch(forgetRefused));
    await request.prepare?.(organization);
    finish(organization);
    return organization;
  };
}
