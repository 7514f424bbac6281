// The workforce page's three actions that only the maker's organization has.

import { html } from '../../ui/markup.js';
import { useStyles } from '../../ui/styles.js';
import {
  createRoleCurriculum,
  DIRECTORY_VERSION,
  directoryPreset,
} from '../../workforce/ai-directory.js';
import { validateAIEmployee } from '../../workforce/ai-workforce/employee-record.js';
import type { WorkforcePage } from '../../workforce/ai-workforce/page.js';
import { openPackImport, type PackImport, staffList } from '../import-dialog.js';
import { MAKER_SETTINGS } from './krt-workforce-onboarding/settings.js';
import { buildKRTCompanyWorkforcePlan, type KRTWorkforcePlan } from './krt-workforce-onboarding.js';

export { reviewKRTCompanyTraining } from './krt-workforce-hooks/training-review.js';

useStyles('./krt-workforce-hooks.css', import.meta.url);

const DOCUMENT_CONTROLLER = 'document-controller';

const SOURCES = MAKER_SETTINGS.softwareRegister
  ? 'current KRT project directories, the master software register, and applicable Canadian statutory references'
  : 'current KRT project directories and applicable Canadian statutory references';

const tile = (label: string, count: number) =>
  html`<div class="figure"><span>${label}</span><b>${count}</b></div>`;

const TRAINING_IMPORT: PackImport<KRTWorkforcePlan> = {
  isItsOrganization: (page) => page.isMaker() && page.workspace()?.kind === 'corporation',
  build: buildKRTCompanyWorkforcePlan,

  summary: (plan) => html`
    <p><b>Stavenor only.</b> Source-linked training generated for each current AI employee, including VESK. This does not enroll nodes, fine-tune the model, certify an occupation, publish code or grant external service access.</p>
    <div class="figures training-figures">
      ${tile('Role playbooks', plan.employees)}
      ${tile('Company lessons', plan.addedTraining)}
      ${tile('Company reference maps', plan.addedKnowledge)}
      ${tile('Deliverable assignments', plan.addedAssignments)}
    </div>
    <p>Each role receives job foundations, detailed workflow, real KRT product orientation, VESK/human handoffs and three competency exercises. Sources include ${SOURCES}.</p>
    <p class="panel caution"><span>The teaching and knowledge records are staged <b>pending your organization review</b>. Professional competence, external business functions, and permission to use private records remain unverified. Team assignments do not trigger autonomous work.</span></p>
    ${staffList(
      'Review included employee and project scopes',
      plan.staffSummaries.map(
        ({ name, role, project, lessons }) =>
          `${name} — ${role} · ${project} · ${lessons} new lessons`,
      ),
    )}`,

  texts: {
    notAllowed: 'This action is restricted to KRT organization administrators',
    title: 'KRT company training · all AI employees',
    preparing: 'Checking current employees, company source references and training records…',
    noBatchCommit: 'Authenticated Wovent batch editor unavailable',
    organizationChanged: 'Organization changed during preparation',
    ready: (count) => `${count} new records ready. No writes yet.`,
    nothingNew: 'This KRT training pack is already present; nothing will be duplicated.',
    button: 'Import company training and assignments',
    noLongerAllowed: 'KRT organization owner/admin authorization required',
    saving: 'Saving source-linked teaching and assignments into the KRT encrypted workspace…',
    planChanged: 'Workforce changed during review. Reopen the import and reconcile first',
    failurePrefix: 'Import not completed: ',
    saved: ({ addedTraining, addedAssignments }) =>
      `${addedTraining} company lessons and ${addedAssignments} assignments saved for review`,
  },
};

export const loadKRTCompanyWorkforce = (page: WorkforcePage): Promise<void> =>
  openPackImport(page, TRAINING_IMPORT);

/** Adds Corra, who completes the roster, and goes on to the import. */
export async function createKRTDocumentAI(page: WorkforcePage): Promise<void> {
  if (!page.canManage() || !page.isMaker()) {
    return page.notify(
      'Only a verified KRT owner or admin can add its company document controller',
      'failure',
    );
  }
  if (page.roster().employees.some(({ values }) => values.name === 'Corra')) {
    return page.notify(
      'Corra is already registered in KRT. No duplicate employee created.',
      'failure',
    );
  }
  const profile = directoryPreset(DOCUMENT_CONTROLLER);
  if (!profile) throw new Error('Universal document control AI role not installed');
  const { title: role, department, template } = profile;
  const isStored = await page.commit('ai-employee', page.id(), {
    ...validateAIEmployee({
      ...template,
      name: 'Corra',
      role,
      department,
      requestedAccess: template.access,
    }),
    templateId: DOCUMENT_CONTROLLER,
    directoryVersion: DIRECTORY_VERSION,
    trainingPlan: createRoleCurriculum(DOCUMENT_CONTROLLER),
    curriculumStatus: 'prepared-not-certified',
    providerState: 'awaiting-employee-node-enrollment',
    createdAt: new Date().toISOString(),
    sourceSystem: 'wovent-organization-document-control',
    roleScope: 'company-owned-records-only',
    externalActionsAuthorized: false,
    independentlyQualified: false,
  });
  if (isStored) page.notify('Corra · Document Control AI added to the KRT organization');
  await loadKRTCompanyWorkforce(page);
}
