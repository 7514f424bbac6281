// What a member's role lets a page offer. The node checks it again whenever it is asked.

import type { AccountApi, Role } from './page.js';

/** The account's role in an organization, or "". */
export const roleIn = (
  account: AccountApi | null,
  organization: { readonly id: string } | null,
): Role | '' => account?.organizations.find(({ id }) => id === organization?.id)?.role ?? '';

export const isManager = (role: string): boolean => role === 'owner' || role === 'admin';

export const isWriter = (role: string): boolean => isManager(role) || role === 'editor';
