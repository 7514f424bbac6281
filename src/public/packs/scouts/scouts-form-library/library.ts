// Makes the library from its table. The table is edited by people who know Scouting, not this
// program, so a row that would copy an official form or lead off the association's sites has to
// stop the library from loading.

import type { FeatureOrganization } from '../../../common/feature-organizations.js';
import { deepFreeze } from '../../../common/frozen.js';
import {
  CATEGORIES,
  type CategoryRow,
  MODES,
  type ScoutsFormCategory,
  type ScoutsFormMode,
} from './row.js';
import { ASSOCIATION_HOSTS, type SourceKey } from './sources.js';
import { worksheetText } from './worksheet.js';

/** A row as it stands in the table, before anything about it has been checked. */
type UncheckedRow = { readonly [Field in keyof CategoryRow]: string };

interface UncheckedCategory {
  readonly category: string;
  readonly rows: readonly UncheckedRow[];
}

const MAXIMUM_WORKSHEET_LENGTH = 6500;
const DEFAULT_NOTE = 'Referenced Scouts Canada source; check the current national requirements.';

const idOf = (title: string): string =>
  `scouts-${title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')}`;

const isCategory = (category: string): category is ScoutsFormCategory =>
  (CATEGORIES as readonly string[]).includes(category);

const isMode = (mode: string): mode is ScoutsFormMode =>
  (MODES as readonly string[]).includes(mode);

export function createScoutsFormLibrary(options: {
  readonly table: readonly UncheckedCategory[];
  readonly sources: Readonly<Record<SourceKey, string>>;
  readonly group: FeatureOrganization;
}) {
  const { table, sources, group } = options;
  const isSource = (key: string): key is SourceKey => Object.hasOwn(sources, key);
  const ids = new Set<string>();

  const resource = (category: string, row: UncheckedRow) => {
    const { title, source: sourceKey, mode = 'draft', note = DEFAULT_NOTE } = row;
    if (!isSource(sourceKey)) throw new Error(`Unverified source index ${sourceKey}`);
    const id = idOf(title);
    if (ids.has(id)) throw new Error(`Duplicate Scouts template ID ${id}`);
    ids.add(id);
    if (!isCategory(category)) throw new Error('Unknown Scouts template category');
    if (!isMode(mode)) throw new Error('Unsupported Scouts form mode');

    const sourceUrl = sources[sourceKey];
    const fields = (row.headings ?? '')
      .split('|')
      .map((heading) => heading.trim())
      .filter((heading) => heading !== '');
    const body =
      mode === 'draft'
        ? worksheetText({ title, groupName: group.name, sourceUrl, headings: fields, note })
        : null;
    if (body !== null && (fields.length === 0 || body.length > MAXIMUM_WORKSHEET_LENGTH)) {
      throw new Error(`Invalid prepared Scouts worksheet ${id}`);
    }
    if (body === null && fields.length > 0) {
      throw new Error('Prescribed or restricted form content cannot be cloned');
    }
    if (!ASSOCIATION_HOSTS.some((host) => sourceUrl.startsWith(`https://${host}/`))) {
      throw new Error('Untrusted source URL');
    }
    return {
      id,
      title,
      category,
      sourceUrl,
      sourceKey,
      mode,
      description: note,
      kind: 'scouts',
      role: row.owner ?? 'Corra',
      organizationId: group.id,
      fields,
      /** The worksheet of a draft; everything else is reached through its link alone. */
      body,
    } as const;
  };

  return deepFreeze(
    table.flatMap(({ category, rows }) => rows.map((row) => resource(category, row))),
  );
}

export type ScoutsResource = ReturnType<typeof createScoutsFormLibrary>[number];
