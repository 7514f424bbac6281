// What VESK makes of the providers' answers: a summary to speak, and a draft to review.

import { cutText } from '../../../public/common/text.js';
import type { ProviderResult } from './assignments.js';

function attribution({ label, purpose, text }: ProviderResult): string {
  const excerpt = cutText(text.replaceAll(/[\p{Cc}\s]+/gu, ' ').trim(), 170);
  return (
    `${label} provided an unverified ${purpose === 'review' ? 'review' : 'work draft'}. ` +
    (excerpt && `Its opening says: ${excerpt}. `) +
    'Read the full attributed response before approving any conclusions. '
  );
}

export function spokenSummary(results: readonly ProviderResult[], hasDraft: boolean): string {
  const { length } = results;
  const opening = `This is VESK. I coordinated ${length} external AI assignment${length === 1 ? '' : 's'}. `;
  const caution = hasDraft
    ? 'A combined document draft is ready for your review, but Corra has not independently verified or approved it. '
    : 'The results have not been independently verified or approved. ';
  return cutText(
    `${opening}${results.map(attribution).join('')}${caution}End of VESK briefing.`,
    1700,
  );
}

export function documentDraft(results: readonly ProviderResult[]): string {
  const pieces = results.map(
    ({ label, purpose, text }) => `## ${label} — ${purpose}\n${cutText(text, 2000)}`,
  );
  return cutText(pieces.join('\n\n'), 6000);
}
