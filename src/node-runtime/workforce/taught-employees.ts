// Who has a lesson on a piece of work. A team is chosen by its roles, so the work often goes to somebody
// new while a colleague was taught about it.

import type { LoadedOrganization } from '../workspace/organization-loader.js';
import { findManager, givenName, hiredEmployees } from './employees.js';
import { readOrder } from './local-adapter/order.js';
import { bestPassages } from './local-adapter/passages.js';
import { subjectOf, taughtSources } from './local-adapter/sources.js';
import { askedTerms } from './local-adapter/terms.js';
import { TRAINING_SOURCE } from './reasoning.js';
import { approvedEvidence } from './vesk-org-worker/evidence.js';
import { MOST_COMPARED } from './vesk-org-worker/request.js';

const MOST_NAMED = 3;

/** Those who would quote a lesson if they were given this work; nobody when one of its team would. */
export function taughtAbout(
  organization: LoadedOrganization,
  objective: string,
  team: readonly string[],
) {
  const asked = [...askedTerms(readOrder({ question: objective }).task).keys()];
  const manager = findManager(organization);
  const taught = [];
  let left = MOST_COMPARED;
  for (const employee of hiredEmployees(organization)) {
    if (employee.id === manager?.id) continue;
    const rows = approvedEvidence(organization, employee.id, left);
    left -= rows.length;
    const evidence = rows.filter(({ sourceType }) => sourceType === TRAINING_SOURCE);
    const [best] = bestPassages(taughtSources({ evidence, roleStandards: [] }), asked, 1);
    if (!best) continue;
    if (team.includes(employee.id)) return [];
    const employeeName = givenName(organization, employee);
    taught.push({ employeeId: employee.id, employeeName, lesson: subjectOf(best.source) });
  }
  return taught.filter(({ employeeName }) => employeeName !== '').slice(0, MOST_NAMED);
}
