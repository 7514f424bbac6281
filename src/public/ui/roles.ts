import type { Role } from '../common/roles.js';
import type { AccountApi } from './page.js';

/** The account's role in an organization, or "". */
export const roleIn = (
  account: AccountApi,
  organization: { readonly id: string } | null,
): Role | '' => account.organizations.find(({ id }) => id === organization?.id)?.role ?? '';
