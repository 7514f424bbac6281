// The Spreadsheets and Forms pages. Sheets, cells and filled forms are ordinary records of the
// workspace, so they merge and travel like every other change.

import { rememberAccount } from '../ui/same-member.js';
import { useStyles } from '../ui/styles.js';
import { createFormsPage } from './forms/forms-page.js';
import { createSheetsPage } from './sheets/sheets-page.js';
import type { WorkToolsOptions } from './workspace-tools/options.js';

useStyles('./workspace-tools.css', import.meta.url);

export type WorkTools = ReturnType<typeof makeWorkspaceTools>;

export function makeWorkspaceTools(options: WorkToolsOptions) {
  const sheets = createSheetsPage(options);
  const forms = createFormsPage(options);
  let isSameAccount = rememberAccount(options.account);
  return {
    spreadsheet: sheets.render,
    forms: forms.render,
    /** Opens a form of a template, or a new one when the id is empty. */
    openForm: forms.openForm,
    createTemplateSheet: sheets.createTemplateSheet,
    activeSheet: sheets.activeSheet,
    afterDraw(): void {
      sheets.afterDraw();
      forms.afterDraw();
    },
    reset(): void {
      const isForNewMember = !isSameAccount();
      isSameAccount = rememberAccount(options.account);
      sheets.reset(isForNewMember);
      forms.reset(isForNewMember);
    },
  };
}
