// The workforce page: an organization's AI employees, the directory from which it hires them, and
// the way to every dialog in which they are taught, assigned and reviewed.

import { messageOf } from '../common/text.js';
import { html } from '../ui/markup.js';
import type { LocalWorkspace } from '../ui/page.js';
import type { Piece } from '../ui/render.js';
import { rememberAccount } from '../ui/same-member.js';
import { viewVerifiedCalendarDraft } from './ai-workforce/calendar-draft.js';
import { createDirectoryBrowser } from './ai-workforce/directory-browser.js';
import { employeeDialog, presetDialog } from './ai-workforce/employee-dialog.js';
import { reviewVESKExperience, veskExperienceHistory } from './ai-workforce/experience.js';
import { createNodeState } from './ai-workforce/node-state.js';
import { PACK_BUTTONS } from './ai-workforce/pack-buttons.js';
import type { WorkforceCallbacks, WorkforcePacks, WorkforcePage } from './ai-workforce/page.js';
import { canadianLawsDialog, dossierDialog } from './ai-workforce/reference-dialogs.js';
import {
  delegationBoard,
  experienceBoard,
  learningCenter,
  showReviewQueue,
} from './ai-workforce/review-sections.js';
import { actionRow, figures, rosterSection } from './ai-workforce/roster-sections.js';
import { viewVerifiedSpreadsheetAudit } from './ai-workforce/sheet-audit.js';
import {
  addReference,
  assign,
  reviewTraining,
  trainingDialog,
} from './ai-workforce/teaching-dialogs.js';
import {
  reviewCorraRealArtifact,
  reviewRealSheetQualification,
} from './ai-workforce/technical-assessment.js';
import { withId, workforceRecords } from './workbench/roster.js';
import { createWorkbench, required } from './workbench.js';

export { INTEGRATIONS } from './ai-role-catalog.js';
export { validateAIEmployee } from './ai-workforce/employee-record.js';
export { prioritizeTrainingReviews } from './ai-workforce/review-sections.js';
export { workforceRecords } from './workbench/roster.js';

const CLOSING_NOTE = html`<details class="folded">
  <summary>What role packs are</summary>
  <small class="muted footnote">Role packs contain instructions, workflows, source boundaries and assessments; they are not pretrained weights or a claim of certified skill. Models, device permissions, code execution, mail, social accounts and VESK manager runtime require real node enrollment and independent validation.</small>
</details>`;

type Control = (page: WorkforcePage, value: string, data: DOMStringMap) => unknown;

const ACTIONS: Readonly<Record<string, Control>> = {
  employee: (page) => employeeDialog(page),
  knowledge: (page, _, { aiEmployee }) => addReference(page, aiEmployee),
  assignment: (page, _, { aiEmployee }) => assign(page, aiEmployee),
  training: (page, _, { aiEmployee }) => trainingDialog(page, aiEmployee),
  review: (page, _, { aiRecord }) => reviewTraining(page, aiRecord),
};

export function makeAIWorkforce(options: WorkforceCallbacks & { readonly packs: WorkforcePacks }) {
  const { packs, notify } = options;
  const page = createWorkbench<WorkforceCallbacks>('aiWorkforceDialog', options);
  const nodeState = createNodeState(page);
  const directory = createDirectoryBrowser(page);
  let isSameAccount = rememberAccount(options.account);

  /** By the attribute that marks the control. */
  const controls: Readonly<Record<string, Control>> = {
    'data-ai-edit': (_, id) => employeeDialog(page, id),
    'data-ai-dossier': dossierDialog,
    'data-ai-canadian-laws': canadianLawsDialog,
    ...Object.fromEntries(
      PACK_BUTTONS.map(({ marker, hook }) => [marker, () => packs[hook](page)]),
    ),
    'data-ai-experience-review': (_, id) => reviewVESKExperience(page, id, nodeState),
    'data-ai-corra-artifact-review': reviewCorraRealArtifact,
    'data-ai-sheet-audit-review': viewVerifiedSpreadsheetAudit,
    'data-ai-calendar-draft-review': viewVerifiedCalendarDraft,
    'data-ai-experience-history': () => veskExperienceHistory(page, nodeState),
    'data-ai-group': (_, group) => directory.chooseGroup(group),
    'data-ai-more': directory.showMore,
    'data-ai-preset': presetDialog,
    'data-ai-go-review': showReviewQueue,
    'data-ai-action': (_, action, data) => ACTIONS[action]?.(page, action, data),
  };

  async function dispatch({ target }: Event): Promise<void> {
    if (!(target instanceof Element)) return;
    for (const [marker, control] of Object.entries(controls)) {
      const element = target.closest<HTMLElement>(`[${marker}]`);
      if (!element) continue;
      await control(page, element.getAttribute(marker) ?? '', element.dataset);
      return;
    }
  }
  document.addEventListener('click', (event) => {
    dispatch(event).catch((error: unknown) => notify(messageOf(error), 'failure'));
  });

  function render(workspace: LocalWorkspace): readonly Piece[] {
    const roster = workforceRecords(workspace);
    const canManage = page.canManage();
    return Object.entries({
      actions: actionRow(page, packs, workspace, roster),
      figures: figures(roster),
      delegation: delegationBoard(roster),
      experience: experienceBoard(
        roster,
        workspace.id,
        canManage,
        page.longList,
        nodeState.of(workspace.id)?.reviewed,
      ),
      roster: rosterSection(
        workspace,
        roster,
        page.getRole(),
        nodeState.of(workspace.id),
        page.longList,
      ),
      directory: directory.markup(),
      learning: learningCenter(roster, canManage, page.longList),
      note: CLOSING_NOTE,
    }).map(([key, markup]) => ({ key, markup }));
  }

  return {
    render,
    openTraining: (employeeId: string, said?: string) => trainingDialog(page, employeeId, said),
    openReviewQueue: (employeeId: string) => showReviewQueue(page, employeeId),
    openAssignment: (employeeId: string) => assign(page, employeeId),
    openReference: (employeeId: string) => addReference(page, employeeId),
    openHiring: (profileId: string) => employeeDialog(page, undefined, profileId),
    openEmployee(employeeId: string): void {
      const { employees } = page.roster();
      employeeDialog(page, required(withId(employees, employeeId), 'Employee not found').id);
    },
    openReview: (worklogId: string) => reviewVESKExperience(page, worklogId, nodeState),
    openAssessment: (worklogId: string) => reviewCorraRealArtifact(page, worklogId),
    openSheetAssessment: (worklogId: string) => reviewRealSheetQualification(page, worklogId),
    refreshRuntime: nodeState.refresh,
    onGrantsChanged: nodeState.invalidate,
    afterDraw(): void {
      page.afterDraw();
      directory.afterDraw();
      nodeState.followRecords();
    },
    reset(): void {
      page.reset();
      nodeState.forget();
      if (isSameAccount()) return;
      directory.reset();
      isSameAccount = rememberAccount(options.account);
    },
  };
}

export type AIWorkforce = ReturnType<typeof makeAIWorkforce>;
