/** What a role may ask an administrator to connect. A request to consider, never a grant. */
export type Integration =
  | 'github'
  | 'repositories'
  | 'terminal'
  | 'filesystem'
  | 'documents'
  | 'email'
  | 'calendar'
  | 'social'
  | 'crm'
  | 'accounting'
  | 'devices';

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

export type DepartmentGroupId =
  | 'leadership'
  | 'technology'
  | 'architecture'
  | 'creative'
  | 'sales'
  | 'operations'
  | 'analytics'
  | 'finance'
  | 'people'
  | 'field'
  | 'production'
  | 'transport'
  | 'public'
  | 'learning'
  | 'care'
  | 'community';
