// A blueprint is a JSON text that describes a tree of organizations and the AI employees that each
// of them gets. The node checks names, kinds and permissions. This module checks that the text is
// complete and consistent.

import { fieldsOf, listOf } from '../../common/fields.js';
import { is } from '../../common/shapes.js';
import { textOf } from '../../common/text.js';

const MOST_NODES = 35;
const MOST_ROSTERS = MOST_NODES + 1;
const MOST_PROFILES = 650;
const BATCH = 10;
const CUSTOM_PER_BATCH = 2;

const ROOT = 'root';

export interface Roster {
  /** Roles of the AI directory. */
  readonly templates: readonly unknown[];
  readonly custom: readonly unknown[];
}

export interface Blueprint {
  readonly rootOrganizationId: string;
  readonly nodes: readonly Readonly<Record<string, unknown>>[];
  /**
   * The AI employees of each organization, by its key in the blueprint or "root" for the open
   * organization.
   */
  readonly rosters: readonly (readonly [key: string, roster: Roster])[];
  readonly profiles: number;
}

/** The node understands a missing parent key as the root, but refuses an empty one. */
function withoutEmptyParent(node: Readonly<Record<string, unknown>>) {
  const { parentKey, ...others } = node;
  return parentKey ? node : others;
}

function readNodes(value: unknown): Pick<Blueprint, 'nodes'> & { readonly keys: Set<string> } {
  const nodes = listOf(value).map(fieldsOf);
  if (nodes.length < 1 || nodes.length > MOST_NODES) {
    throw new Error(`Blueprint requires between 1 and ${MOST_NODES} organization nodes`);
  }
  const keys = new Set([ROOT]);
  for (const { key, parentKey } of nodes) {
    const isNew = typeof key === 'string' && key !== '' && !keys.has(key);
    if (!isNew || !keys.has(textOf(parentKey) || ROOT)) {
      throw new Error(`Duplicate or out-of-order organization tree node: ${textOf(key)}`);
    }
    keys.add(key);
  }
  return { keys, nodes: nodes.map(withoutEmptyParent) };
}

function readRosters(value: unknown, keys: ReadonlySet<string>): Blueprint['rosters'] {
  const entries = Object.entries(fieldsOf(value));
  if (!is.fields(value) || entries.length > MOST_ROSTERS) {
    throw new Error('Invalid organization workforce plan');
  }
  return entries.map(([key, entry]) => {
    const { templates = [], custom = [], ...others } = fieldsOf(entry);
    if (
      !keys.has(key) ||
      !is.fields(entry) ||
      Object.keys(others).length > 0 ||
      !Array.isArray(templates) ||
      !Array.isArray(custom)
    ) {
      throw new Error(`Unknown or malformed organization workforce: ${key}`);
    }
    return [key, { templates, custom }];
  });
}

/** Checks a blueprint's text; fails with what is wrong with it. */
export function readBlueprint(text: string, rootOrganizationId: string): Blueprint {
  const { nodes: listed, rosters: planned = {} } = fieldsOf(JSON.parse(text));
  const { nodes, keys } = readNodes(listed);
  const rosters = readRosters(planned, keys);
  const profiles = rosters.reduce(
    (sum, [, { templates, custom }]) => sum + templates.length + custom.length,
    0,
  );
  if (profiles > MOST_PROFILES) {
    throw new Error(`Organization blueprint exceeds ${MOST_PROFILES} employee profiles`);
  }
  return { rootOrganizationId, nodes, rosters, profiles };
}

/**
 * Splits a roster into several requests, because the organization's manager accepts only a few
 * profiles at a time.
 */
export function rosterBatches({ templates, custom }: Roster): Roster[] {
  const batches: Roster[] = [];
  let [fromTemplates, fromCustom] = [0, 0];
  while (fromTemplates < templates.length || fromCustom < custom.length) {
    const own = custom.slice(fromCustom, fromCustom + CUSTOM_PER_BATCH);
    const known = templates.slice(fromTemplates, fromTemplates + BATCH - own.length);
    batches.push({ templates: known, custom: own });
    fromCustom += own.length;
    fromTemplates += known.length;
  }
  return batches;
}
