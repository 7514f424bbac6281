// The node runs this module too.

/** What a role may ask an administrator to connect. A request to consider, never a grant. */
export const INTEGRATIONS = [
  'github',
  'repositories',
  'terminal',
  'filesystem',
  'documents',
  'email',
  'calendar',
  'social',
  'crm',
  'accounting',
  'devices',
] as const;

export type Integration = (typeof INTEGRATIONS)[number];

/** A job description: what an AI employee hired into the role does, learns from and never does. */
export interface RoleTemplate {
  readonly id: string;
  readonly title: string;
  readonly department: string;
  readonly access: readonly Integration[];
  /** The charter: duties in the imperative, then the limits the employee keeps. */
  readonly instructions: string;
  /** The sources the role may learn from. */
  readonly knowledgeScope: string;
}
