// Carries out a blueprint: creates all organizations in one step, then a manager and the planned
// employees for each. A failure at one organization doesn't stop the others; the report names it.

import { fieldsOf, listOf } from '../../common/fields.js';
import { cutText, messageOf, textOf } from '../../common/text.js';
import type { AccountApi } from '../../ui/page.js';
import { type Blueprint, rosterBatches } from './blueprint.js';

const SHOWN_ISSUES = 4;

interface ProvisioningProgress {
  readonly organizations: number;
  readonly done: number;
  readonly steps: number;
}

/**
 * Completes with the report. Fails only when the node refuses the tree; nothing has been created
 * then.
 */
export async function applyBlueprint(
  { rootOrganizationId, nodes, rosters }: Blueprint,
  request: AccountApi['request'],
  onProgress: (progress: ProvisioningProgress) => void,
): Promise<string> {
  const tree = fieldsOf(
    await request('/api/orgs/hierarchy/bulk', 'POST', { rootOrganizationId, nodes }),
  );
  const organizations = listOf(tree.nodes).map((node) => {
    const { key, organizationId } = fieldsOf(node);
    return { key: textOf(key), id: textOf(organizationId) };
  });
  const everyone = [{ key: 'root', id: rootOrganizationId }, ...organizations];
  const idByKey = new Map(everyone.map(({ key, id }) => [key, id]));
  const plan = rosters.flatMap(([key, roster]) =>
    rosterBatches(roster).map((batch) => ({ key, batch })),
  );

  const issues: string[] = [];
  const steps = everyone.length + plan.length;
  let done = 0;
  const report = () => onProgress({ organizations: organizations.length, done, steps });
  const managerOf = (organizationId = '') => `/api/ai/orgs/${organizationId}/telk/manager`;
  const attempt = async (what: string, shown: number, step: () => Promise<void>) => {
    try {
      await step();
    } catch (error) {
      issues.push(`${what}: ${cutText(messageOf(error), shown)}`);
    }
    done += 1;
    report();
  };

  report();
  for (const { key, id } of everyone) {
    await attempt(`${key} manager`, 100, async () => {
      await request(`${managerOf(id)}/ensure`, 'POST', {});
    });
  }
  let [created, reused] = [0, 0];
  for (const { key, batch } of plan) {
    await attempt(`${key} roster`, 130, async () => {
      const answer = await request(`${managerOf(idByKey.get(key))}/roster`, 'POST', batch);
      const roster = fieldsOf(fieldsOf(answer).roster);
      created += listOf(roster.created).length;
      reused += listOf(roster.reused).length;
    });
  }

  const count = (list: string): number => listOf(tree[list]).length;
  const shown = issues.slice(0, SHOWN_ISSUES).join('; ');
  return `Created ${count('created')}, linked ${count('linked')}, moved ${count('moved')}, reused ${count('reused')}; AI profiles created ${created}, reused ${reused}; issues ${issues.length}${shown && `. ${shown}`}`;
}
