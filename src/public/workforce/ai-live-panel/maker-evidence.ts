// What the maker's AI employees have found beside their signed text, which only counts or mentions it.

import { fieldsOf, listOf } from '../../common/fields.js';
import { textOf } from '../../common/text.js';
import type { MaterializedRecord } from '../../log/core.js';
import { html, type Markup } from '../../ui/markup.js';
import { footnote } from '../workbench/markup.js';

export function companyLeads({ values }: MaterializedRecord): Markup | false {
  const leads = listOf(values.krtCompanyReferences).slice(0, 3).map(fieldsOf);
  return (
    values.employeeName === 'VESK' &&
    leads.length > 0 &&
    html`<section class="stack tight">
      <h3>Retrieved KRT document references</h3>
      ${footnote('Reference candidates, not independently verified model citations or signed corporate approvals.')}
      <ul>${leads.map(({ title, sourcePath }) => html`<li>${textOf(title)} — ${textOf(sourcePath)}</li>`)}</ul>
    </section>`
  );
}

export function scanFindings({ values }: MaterializedRecord): Markup | false {
  const findings = listOf(fieldsOf(values.executionReceipt).findings).map(fieldsOf);
  return (
    findings.length > 0 &&
    html`<section class="stack tight">
      <h3>Findings of the scan</h3>
      <ul class="rows">${findings.map(
        ({ severity, path, detail, proposedRepair }) =>
          html`<li class="row"><span>
            <b>${textOf(severity)} · ${textOf(path)}</b>
            <small>${textOf(detail)}</small>
            <small class="muted">Proposed repair: ${textOf(proposedRepair)}</small>
          </span></li>`,
      )}</ul>
    </section>`
  );
}
