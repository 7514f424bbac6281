// The dialog in which the soap client's owner or admin installs its workforce.

import { messageOf } from '../../common/text.js';
import { html } from '../../ui/markup.js';
import type { WorkforcePage } from '../../workforce/ai-workforce/page.js';
import { caution } from '../../workforce/workbench/markup.js';
import { openPackImport, type PackImport, staffList } from '../import-dialog.js';
import {
  buildFernwickPlan,
  type FernwickWorkforcePlan,
  isFernwickWorkspace,
  MISSING_EVIDENCE,
} from './fernwick-workforce-onboarding.js';

const WHERE_DIGESTS_GO =
  'Enter the SHA-256 of each manual under "soapClient", "manualDigests" in dist/public/organizations.json, then reload this page.';

const WORKFORCE_IMPORT: PackImport<FernwickWorkforcePlan> = {
  isItsOrganization: (page) => isFernwickWorkspace(page.workspace()),

  build: (workspace) =>
    buildFernwickPlan(workspace).catch((error: unknown) => {
      if (!messageOf(error).startsWith(MISSING_EVIDENCE)) throw error;
      throw new Error(`${messageOf(error)}. ${WHERE_DIGESTS_GO}`);
    }),

  summary: ({ employeeCount, changes, summary }) => html`
    <p>This pack is for Fernwick only. It uses its soap manufacturing, botanical, QA, Canadian label, pricing and product design source references, keeps every teaching record pending human review and grants no node or outside permission.</p>
    <p><b>${employeeCount} distinct roles · ${changes.length} new employee, training, source and task records.</b></p>
    ${staffList(
      'Review the departments and employees',
      summary.map(({ name, role, department }) => `${name} — ${role} · ${department}`),
    )}
    ${caution('The owner must approve source contents and assess competence separately. No formulas, confidential batch records, trade secrets or corporate VESK data are copied into this plan.')}`,

  texts: {
    notAllowed:
      'Only the registered Fernwick organization owner/admin can add the company workforce',
    title: 'Fernwick · Soap Studio AI workforce',
    preparing: 'Preparing organization-only employee roles and reviewed learning records…',
    noBatchCommit: 'Authenticated encrypted workspace batch editor unavailable',
    organizationChanged: 'Organization switched while preparing roles',
    nothingNew: 'No new records needed; the existing company pack is already registered.',
    button: 'Save company workforce drafts',
    noLongerAllowed: 'Current Fernwick organization admin authorization required',
    planChanged: 'The company workforce changed; reopen to review current records',
    failurePrefix: 'Save not completed: ',
    saved: () => 'Fernwick company workforce saved; all lessons require review',
  },
};

export const loadFernwickWorkforce = (page: WorkforcePage): Promise<void> =>
  openPackImport(page, WORKFORCE_IMPORT);
