// The roles of an organization's members. Pages ask what to offer; the node asks again at every call.

export type Role = 'owner' | 'admin' | 'editor' | 'viewer';

export const OWNERS_AND_ADMINS: readonly Role[] = ['owner', 'admin'];
export const WRITERS: readonly Role[] = [...OWNERS_AND_ADMINS, 'editor'];
export const READERS: readonly Role[] = [...WRITERS, 'viewer'];

export const isRole = (role: unknown): role is Role => READERS.some((each) => each === role);
export const isOwnerOrAdmin = (role: unknown): boolean =>
  OWNERS_AND_ADMINS.some((each) => each === role);
export const isWriter = (role: unknown): boolean => WRITERS.some((each) => each === role);
