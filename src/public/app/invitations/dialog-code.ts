// The code that the invitation dialog shows. Each counts as an open invitation, so one that nobody was
// given serves the next opening too. Otherwise half of all open invitations would be codes that somebody
// only looked at on the way to an email.

import { parseWoventInvitation } from '../../accounts/wovent-invitation.js';
import { fieldsOf, listOf } from '../../common/fields.js';
import type { Page } from '../../ui/page.js';
import { rememberMember } from '../../ui/same-member.js';

/** How long a code is shown again. Its 24 hours have begun. */
const SERVES_FOR_MS = 3_600_000;

interface Code {
  readonly code: string;
  readonly madeAt: number;
  /** How many members the organization had. Whoever has joined since may have used the code. */
  readonly members: Promise<number>;
  readonly isSameMember: () => boolean;
}

interface DialogCode {
  /** The last code, if certainly nobody has it, or else a new one. */
  obtain(organizationId: string): Promise<string>;
  /** Somebody may have the code now. */
  give(): void;
}

export function createDialogCode(page: Pick<Page, 'account' | 'workspace'>): DialogCode {
  let latest: Code | null = null;

  /** Not a number when the node doesn't tell; that equals nothing. */
  const countMembers = (organizationId: string): Promise<number> =>
    page
      .account()
      .request(`/api/orgs/${organizationId}/members`)
      .then(
        (answer) => listOf(fieldsOf(answer).members).length,
        () => Number.NaN,
      );

  async function stillServes(code: Code, organizationId: string): Promise<boolean> {
    const age = Date.now() - code.madeAt;
    if (!code.isSameMember() || age < 0 || age > SERVES_FOR_MS) return false;
    return (await code.members) === (await countMembers(organizationId));
  }

  return {
    async obtain(organizationId) {
      const isSameMember = rememberMember(page);
      const last = latest;
      if (last && (await stillServes(last, organizationId))) return last.code;
      const { code: issued } = fieldsOf(await page.account().invite(organizationId));
      const code = parseWoventInvitation(issued);
      if (!code) throw new Error('Invalid invitation issued by the organization service');
      latest = { code, madeAt: Date.now(), members: countMembers(organizationId), isSameMember };
      return code;
    },
    give() {
      latest = null;
    },
  };
}
