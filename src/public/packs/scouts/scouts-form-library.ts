// The scout group's library: links to the national association's forms, and worksheets of our own
// with which adults prepare for them. It holds no personal data and no copy of an official form.

import {
  isFeatureOrganization,
  SCOUT_GROUP_ORGANIZATION,
} from '../../common/feature-organizations.js';
import { deepFreeze } from '../../common/frozen.js';
import { createScoutsFormLibrary, type ScoutsResource } from './scouts-form-library/library.js';
import { CATEGORIES, type ScoutsFormCategory } from './scouts-form-library/row.js';
import { SOURCES, type SourceKey } from './scouts-form-library/sources.js';
import { TABLE } from './scouts-form-library/table.js';

export type { ScoutsResource } from './scouts-form-library/library.js';
export type { ScoutsFormMode } from './scouts-form-library/row.js';

export const SCOUTS_FORM_LIBRARY_VERSION = '2026-11-19.1';
export const SCOUTS_WORKSPACE_ID = SCOUT_GROUP_ORGANIZATION.id;
export const SCOUTS_FORM_SOURCES: Readonly<Record<SourceKey, string>> = deepFreeze(SOURCES);
export const SCOUTS_FORM_CATEGORIES: readonly ScoutsFormCategory[] = deepFreeze(CATEGORIES);

export const SCOUTS_FORM_LIBRARY: readonly ScoutsResource[] = createScoutsFormLibrary({
  table: TABLE,
  sources: SCOUTS_FORM_SOURCES,
  group: SCOUT_GROUP_ORGANIZATION,
});

export const scoutsTemplateById = (id: string): ScoutsResource | null =>
  SCOUTS_FORM_LIBRARY.find((resource) => resource.id === id) ?? null;

/** Whether a workspace is the scout group's own, by id and by exact name. */
export const isScoutsWorkspace = (
  workspace: { readonly id?: unknown; readonly name?: unknown } | null | undefined,
  group = SCOUT_GROUP_ORGANIZATION,
): boolean => isFeatureOrganization(group, workspace);
