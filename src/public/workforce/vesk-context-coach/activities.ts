// The kinds of work that the coach knows, and who in the AI directory would review each.

export const ROLE_BY_ACTIVITY = {
  note: 'document-controller',
  document: 'document-controller',
  form: 'document-controller',
  controlledDocument: 'document-controller',
  spreadsheet: 'financial-analyst',
  event: 'project-manager',
  meeting: 'project-manager',
  task: 'project-manager',
  project: 'project-manager',
} as const;

export type Activity = keyof typeof ROLE_BY_ACTIVITY;

export const isActivity = (value: string): value is Activity =>
  Object.hasOwn(ROLE_BY_ACTIVITY, value);
