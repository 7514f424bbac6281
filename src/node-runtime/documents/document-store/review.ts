// How a revision goes from draft through its review to the archive.

import type { Readable } from 'node:stream';
import { is } from '../../../public/common/shapes.js';
import { parseJson } from '../../../public/common/text.js';
import {
  type ControlledDocumentEntry,
  Lifecycle,
  lifecycleOf,
  logicalKeyOf,
  type Review,
} from '../../../public/documents/document-entry.js';
import { readBody } from '../../common/http.js';
import { demand, refusal } from '../../common/refusal.js';

const MOST_BODY_BYTES = 1024;
const KEPT_REVIEWS = 30;

const TRANSITIONS: Readonly<Record<Lifecycle, readonly Lifecycle[]>> = {
  draft: ['in-review', 'archived'],
  'in-review': ['draft', 'approved', 'archived'],
  approved: ['superseded', 'archived'],
  superseded: ['archived'],
  archived: [],
};

/** Reads the state that a reviewer asks for. */
export async function readReview(request: Readable): Promise<Lifecycle> {
  const text = (await readBody(request, MOST_BODY_BYTES, 'Review update too large')).toString();
  const body = parseJson(text);
  if (body === undefined) throw refusal(400, 'Invalid review update');
  return demand(is.exact({ lifecycle: Lifecycle }), body, 400, 'Unsupported document state')
    .lifecycle;
}

const reviewed = (entry: ControlledDocumentEntry, review: Review): ControlledDocumentEntry => ({
  ...entry,
  lifecycle: review.state,
  reviewHistory: [...(entry.reviewHistory ?? []).slice(-KEPT_REVIEWS), review],
});

/** The index after a review. Approving a revision supersedes the approved one before it. */
export function review(
  entries: readonly ControlledDocumentEntry[],
  document: ControlledDocumentEntry,
  { state, at, reviewedBy }: Pick<Review, 'state' | 'at'> & { readonly reviewedBy: string },
): readonly ControlledDocumentEntry[] {
  const current = lifecycleOf(document);
  if (state !== current) {
    if (current === 'archived')
      throw refusal(409, 'Archived document is immutable', 'DOCUMENT_ARCHIVED');
    if (!TRANSITIONS[current].includes(state)) {
      throw refusal(
        409,
        `Invalid document lifecycle transition: ${current} to ${state}`,
        'DOCUMENT_LIFECYCLE',
      );
    }
  }
  const key = logicalKeyOf(document);
  const reason = 'new-approved-revision';
  return entries.map((entry) => {
    if (entry === document) return reviewed(entry, { state, at, reviewedBy });
    const outdated =
      state === 'approved' && lifecycleOf(entry) === 'approved' && logicalKeyOf(entry) === key;
    return outdated ? reviewed(entry, { state: 'superseded', at, reason, reviewedBy }) : entry;
  });
}
