import { type Fields, fieldsOf } from '../../../public/common/fields.js';
import { is } from '../../../public/common/shapes.js';
import { parseJson } from '../../../public/common/text.js';
import { sha256Hex } from '../../common/digests.js';
import type { VerifiedWorkContext } from './organization-work-context.js';

const IDENTITY = ['schema', 'organizationId', 'sourceType', 'sourceId', 'writerUserId'] as const;

/** The fields of the record in a work context, once its excerpt has proven to be that context's. */
export function snapshotFields(
  context: Pick<VerifiedWorkContext, (typeof IDENTITY)[number] | 'sourceSha256' | 'excerpt'>,
  refuse: Readonly<Record<'digest' | 'json' | 'identity', () => Error>>,
): Fields {
  if (sha256Hex(context.excerpt) !== context.sourceSha256) throw refuse.digest();
  const parsed = parseJson(context.excerpt);
  if (parsed === undefined) throw refuse.json();
  const snapshot = fieldsOf(parsed);
  if (IDENTITY.some((name) => snapshot[name] !== context[name]) || !is.fields(snapshot.fields)) {
    throw refuse.identity();
  }
  return snapshot.fields;
}
