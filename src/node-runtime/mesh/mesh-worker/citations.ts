import { fieldsOf, listOf } from '../../../public/common/fields.js';
import { isSha256Hex } from '../../../public/common/identifiers.js';
import { sha256Hex } from '../../common/digests.js';

const MOST_CITATIONS = 40;

function digestsById(request: unknown): ReadonlyMap<unknown, string> {
  const { roleStandards, legalStandards, evidence } = fieldsOf(request);
  const digests = new Map<unknown, string>();
  for (const { id, sha256 } of [...listOf(roleStandards), ...listOf(legalStandards)].map(
    fieldsOf,
  )) {
    if (id && isSha256Hex(sha256)) digests.set(id, sha256);
  }
  for (const { id, content } of listOf(evidence).map(fieldsOf)) {
    if (id && typeof content === 'string') digests.set(id, sha256Hex(content));
  }
  return digests;
}

/** The model's citations as bare digests; each must be of a source in the sealed request. */
export function normalizeVerifiedSourceHashes(sourceHashes: unknown, request: unknown): string[] {
  const expected = digestsById(request);
  const cited = listOf(sourceHashes);
  if (cited.length === 0 || cited.length > MOST_CITATIONS || expected.size === 0) {
    throw new Error('No source-bound model citations to accept');
  }
  const known = new Set(expected.values());
  return cited.map((entry) => {
    const { id, sha256 = entry } = fieldsOf(entry);
    if (!isSha256Hex(sha256) || !known.has(sha256) || (id && expected.get(id) !== sha256)) {
      throw new Error(
        'Model source receipt is outside the sealed approved legal and organization evidence',
      );
    }
    return sha256;
  });
}
