// Where a member was working before a reload, a new sign-in or their removal. The page then shows the
// organization that this browser knew first, and other people read what is added there. A line above
// every page says so, until the member has chosen.

import { fieldsOf, textOrEmpty } from '../common/fields.js';
import { parseJson } from '../common/text.js';
import { distinctName } from '../ui/listed-members.js';
import type { Page } from '../ui/page.js';
import type { PageStore } from '../workspace/store.js';

/** The id of the organization in which each member works, by the member's id. */
const KEY = 'wovent-working-in-v1';

interface FormerOrganization {
  /** The member has chosen the active organization. */
  choose(): void;
  /** Notes where the window begins, unless that isn't where its member was. */
  begin(): void;
}

export function watchFormerOrganization(
  page: Pick<Page, 'account' | 'workspace' | 'stand' | 'render'>,
  store: Pick<PageStore, 'workspaces' | 'otherWorkspaces'>,
  switchTo: (organizationId: string) => void,
): FormerOrganization {
  /** By the member's id. */
  const places = new Map<string, string>();
  const read = (storage: Storage) => fieldsOf(parseJson(storage.getItem(KEY) ?? ''));

  /** Where this window was, or where the member was last when it is new or the phone had ended it. */
  function placeOf(userId: string): string {
    const place =
      places.get(userId) ??
      (textOrEmpty(read(sessionStorage)[userId]) || textOrEmpty(read(localStorage)[userId]));
    places.set(userId, place);
    return place;
  }

  function note(...storages: readonly Storage[]): void {
    const userId = page.account().user?.id;
    const organizationId = page.workspace()?.id;
    if (userId === undefined || organizationId === undefined) return;
    places.set(userId, organizationId);
    for (const storage of storages) {
      try {
        storage.setItem(KEY, JSON.stringify({ ...read(storage), [userId]: organizationId }));
      } catch {
        // With a full storage, it is known until the page ends.
      }
    }
  }

  const choose = (): void => note(sessionStorage, localStorage);

  page.stand('former-organization', () => {
    const active = page.workspace();
    const formerId = placeOf(page.account().user?.id ?? '');
    if (!active || formerId === '' || formerId === active.id) return null;
    const stay = {
      label: 'Stay here',
      run() {
        choose();
        page.render();
      },
    };
    // Whoever founded an organization before joining the one that was meant often has two of a name.
    const { organizations } = page.account();
    const here = `This is another organization, “${distinctName(active, organizations)}”.`;
    const former = organizations.find(({ id }) => id === formerId);
    if (former) {
      const action = { label: 'Go back there', run: () => switchTo(formerId) };
      const name = distinctName(former, organizations);
      return { text: `You were working in “${name}”. ${here}`, action, otherwise: stay };
    }
    const closed = store.otherWorkspaces().find(({ id }) => id === formerId);
    const name = closed ? `“${closed.name}”` : 'The organization';
    return {
      text: `${name}, where you were working, is no longer open to you. ${here}`,
      otherwise: stay,
    };
  });

  return {
    choose,
    begin() {
      const place = placeOf(page.account().user?.id ?? '');
      // Another window may go elsewhere before this one is loaded again.
      if (place === '' || place === page.workspace()?.id) note(sessionStorage);
    },
  };
}
