// One stored spreadsheet audit, as the node has just verified it again, and a second analyst's check.

import { fieldsOf, listOf } from '../../common/fields.js';
import { messageOf, textOf } from '../../common/text.js';
import { textOfValue } from '../../documents/sheets/spreadsheet-engine.js';
import { html, type Markup, type MarkupValue } from '../../ui/markup.js';
import { statusOf } from '../../ui/node-calls.js';
import { show } from '../../ui/render.js';
import { isActive, isAnalyst } from '../named-employees.js';
import type { Answer } from '../workbench/dialog-frame.js';
import {
  actions,
  type Choice,
  caution,
  choiceField,
  closeButton,
  fold,
  footnote,
  identifier,
  pressButton,
  warning,
} from '../workbench/markup.js';
import { activeGrants, isGranted, nameOf, type Records } from '../workbench/roster.js';
import { shownEmployees, type WorkforcePage } from './page.js';
import {
  auditDigestOf,
  confirms,
  graphTaskOf,
  holdsAudit,
  isSigned,
  requireWork,
  workName,
} from './signed-work.js';
import { reviewRealSheetQualification } from './technical-assessment.js';

/** What an audit's words for an unreadable cell mean, of which a formula is often innocent. */
const EXPLANATIONS = [
  [
    'missing reference',
    'is a cell that is blank or was not in the sample. The formula itself may be right.',
  ],
  [
    'non-numeric referenced cell',
    'holds a text, or was emptied. The sheet counts an amount such as “1,200.00” with its value and any other text as 0. The audit counts neither.',
  ],
] as const;

const shownValue = (value: unknown): string =>
  typeof value === 'number' ? textOfValue(value) : textOf(value);

/**
 * Recognizes the findings by their texts, because audits store nothing else about them and their texts
 * are fixed.
 */
function explanationsOf(issues: unknown): readonly Markup[] {
  const reasons = listOf(issues).map((issue) => textOf(fieldsOf(issue).reason));
  return EXPLANATIONS.filter(([words]) => reasons.some((reason) => reason.includes(words))).map(
    ([words, meaning]) => html`<p class="muted">A “${words}” ${meaning}</p>`,
  );
}

function cellTable(title: string, cells: unknown, column: string, none?: string): Markup {
  const rows = listOf(cells)
    .map(fieldsOf)
    .map(
      (cell) =>
        html`<tr><th scope="row">${textOf(cell.address)}</th><td>${shownValue(cell[column])}</td></tr>`,
    );
  return html`<section class="stack tight">
    <h3>${title}</h3>
    ${rows.length > 0 ? html`<div class="table audit-cells" tabindex="0"><table><tbody>${rows}</tbody></table></div>` : none && html`<p class="muted">${none}</p>`}
  </section>`;
}

const auditMarkup = (name: string, audit: Answer): Markup => html`
  ${name && html`<h3>${name}</h3>`}
  <div>
    <b>Real encrypted spreadsheet calculation record</b>
    <p class="muted">${textOf(audit.evaluatedCellCount)} authenticated sample cells</p>
  </div>
  ${fold('Digests', [identifier('Source SHA-256: ', audit.sourceSha256), identifier('Audit SHA-256: ', audit.auditSha256)])}
  ${
    audit.sourceStillCurrent
      ? html`<p class="message success">Source revision matches the original authenticated snapshot.</p>`
      : warning('Source sheet changed since this audit. Results require a new audit before use.')
  }
  ${cellTable('Calculated bounded formulas', audit.calculatedFormulas, 'computedValue')}
  ${cellTable('Issues requiring human assessment', audit.unsupportedOrInvalid, 'reason', 'No errors detected in supported formulas in the verified sample.')}
  ${explanationsOf(audit.unsupportedOrInvalid)}
  ${footnote('Bounded sample only; not a complete financial or tax audit. No user cells were changed and no professional qualification was issued.')}
  <div class="section stack" data-peer tabindex="-1" hidden></div>
  ${actions(closeButton('Close audit'))}
`;

const peerResult = (peer: Answer): MarkupValue => [
  html`<p class="message success">Signed second-specialist technical verification passed.</p>`,
  fold('Peer evidence', [
    html`<p class="muted">Reviewer: <span class="identifier">${textOf(peer.reviewerEmployeeId)}</span> · Signed node task: <span class="identifier">${textOf(peer.signedTaskId)}</span></p>`,
    peer.mathematicallyCrossChecked === true &&
      identifier('Separate formula calculation engine verified: ', peer.independentProofSha256),
  ]),
  peer.mathematicallyCrossChecked !== true &&
    warning(
      'Legacy review uses the same formula engine; mathematically independent verification was NOT established.',
    ),
  caution(
    'Separate software implementations are not independent professional expertise. A qualified human domain review remains required.',
  ),
];

const peerOffer = (candidates: Records): MarkupValue =>
  candidates.length === 0
    ? html`<p class="muted">No second analyst has a current sheet.verify grant. Enroll a different Data or Financial Analyst in VESK local node access to enable real signed peer verification.</p>`
    : [
        choiceField(
          'Second analytical specialist',
          'reviewer',
          candidates.map((each): Choice => [each.id, nameOf(each)]),
        ),
        html`<div>${pressButton('verify', 'Verify with separate signed specialist', 'primary')}</div>`,
        footnote(
          'Read-only. Recomputes the exact authenticated sample and creates encrypted, signed peer evidence.',
        ),
      ];

export function viewVerifiedSpreadsheetAudit(
  page: WorkforcePage,
  worklogId: string,
): Promise<void> {
  page.requireManager('Organization administrator required to inspect real spreadsheet evidence');
  const log = requireWork(
    page,
    worklogId,
    (each) => holdsAudit(each) && isSigned(each),
    'Signed source-verified spreadsheet audit required',
  );
  const [graphTaskId, auditSha256] = [graphTaskOf(log), auditDigestOf(log)];
  const route = `telk/sheets/audits/${graphTaskId}`;
  const dialog = page.shell('VESK · verified spreadsheet audit');

  function showPeerArea(content: MarkupValue): void {
    if (!dialog.isShown()) return;
    const area = dialog.part('[data-peer]', HTMLElement);
    show(area, html`${content}`);
    area.hidden = false;
  }

  async function peerArea(
    audit: Answer,
    peer: Answer | undefined,
    failure: string,
  ): Promise<MarkupValue> {
    if (peer?.technicalReplayMatched === true) return peerResult(peer);
    if (page.getRole() !== 'owner' || !audit.sourceStillCurrent) {
      return [
        !failure &&
          html`<p class="muted">No second analyst has checked this audit yet.${Boolean(audit.sourceStillCurrent) && ' The owner can ask one to.'}</p>`,
        footnote(
          'Peer review unavailable while source is stale, or reviewer authorization is missing.',
        ),
      ];
    }
    const others = shownEmployees(page.roster().employees).filter(
      (each) => each.id !== audit.employeeId && isActive(each) && isAnalyst(each),
    );
    const grants = activeGrants(await dialog.call('nodes'));
    return peerOffer(others.filter(({ id }) => isGranted(grants, id, 'sheet.verify')));
  }

  async function verify(): Promise<void> {
    dialog.requireAtHome();
    const reviewerEmployeeId = dialog.part('[name="reviewer"]', HTMLSelectElement).value;
    const answer = await dialog.call(`${route}/peer`, { action: 'verify', reviewerEmployeeId });
    const expected = {
      technicalReplayMatched: true,
      mathematicallyCrossChecked: true,
      professionalCompetenceCertified: false,
    };
    if (!confirms(dialog, answer, expected))
      throw new Error('Signed peer assessment did not verify');
    showPeerArea(
      html`<p class="message success" role="status">Second-specialist verification saved and independently signed. ${textOf(answer.computedFormulaCount)} formulas matched; ${textOf(answer.issuesNeedingHumanReview)} issues still require qualified human review.</p>`,
    );
    // The button that had the focus is gone.
    if (dialog.isShown()) dialog.part('[data-peer]', HTMLElement).focus();
  }

  async function draw(): Promise<void> {
    const audit = await dialog.call(route);
    if (
      !confirms(dialog, audit, { graphTaskId, auditSha256, professionalCompetenceCertified: false })
    ) {
      throw new Error('Verified spreadsheet audit does not match current organization work');
    }
    dialog.show(auditMarkup(workName(page, log), audit));
    let failure = '';
    const stored = await dialog.call(`${route}/peer`).catch((error: unknown) => {
      // This is the answer while there is no second check yet.
      if (statusOf(error) !== 404) failure = messageOf(error);
      return undefined;
    });
    if (!dialog.isAtHome()) return;
    const peer = stored?.auditSha256 === auditSha256 ? stored : undefined;
    const mayAssess = peer?.mathematicallyCrossChecked === true && page.canManage();
    showPeerArea([
      failure &&
        warning(`Whether a second analyst has checked this audit can’t be told now: ${failure}`),
      await peerArea(audit, peer, failure),
      mayAssess &&
        html`<div>${pressButton('assess', 'Independent human analyst assessment', 'primary')}</div>`,
    ]);
    dialog.onPress('verify', verify, { prefix: 'Peer verification was refused: ', cut: 160 });
    dialog.onPress('assess', () => reviewRealSheetQualification(page, worklogId));
  }

  return dialog.load(
    'Checking encrypted audit bytes, the signed worker receipt, and the current sheet source…',
    { prefix: 'Spreadsheet audit cannot be verified: ', cut: 200 },
    draw,
  );
}
