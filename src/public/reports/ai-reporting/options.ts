import type { Role } from '../../common/roles.js';
import type { AccountApi, Commit, LocalWorkspace, Say } from '../../ui/page.js';
import { rememberMember } from '../../ui/same-member.js';

export interface ReportingOptions {
  readonly workspace: () => LocalWorkspace | null;
  readonly getRole: () => Role | '';
  readonly getUser: () => { readonly id: string } | null;
  readonly token: () => string;
  readonly request: AccountApi['request'];
  readonly commit: Commit;
  readonly notify: Say;
  readonly setPage: (key: string) => void;
  readonly catchUp: () => Promise<boolean>;
}

/** Who acts, and where. Whatever waits asks `isCurrent` before it goes on. */
export function currentMember(options: ReportingOptions) {
  const [workspace, userId, role] = [options.workspace(), options.getUser()?.id, options.getRole()];
  if (!workspace || !userId || !role) return null;
  const account = () => ({ user: options.getUser() });
  const isCurrent = rememberMember({ workspace: options.workspace, account });
  return { workspace, userId, role, isCurrent };
}

export type Member = NonNullable<ReturnType<typeof currentMember>>;
