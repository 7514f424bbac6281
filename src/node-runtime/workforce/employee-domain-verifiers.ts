// Technical pre-screens of an AI employee's work product. A pass means only that the product has the
// elements a reviewer will look for.

import { textOf } from '../../public/common/text.js';

export const DOMAIN_VERIFIER_VERSION = 'wovent.profession-artifact-verifiers.v1';

const CONTROLLED_DOCUMENT_ELEMENTS: readonly (readonly [present: RegExp, missing: string])[] = [
  [
    /\b(?:document[ -]?(?:id|identifier)|record[ -]?id|unique identifier)\b/i,
    'Document identifier missing',
  ],
  [/\bversion\b/i, 'Document version missing'],
  [/\b(?:state|status)\b/i, 'Document lifecycle status missing'],
  [/\bowner\b/i, 'Accountable owner missing'],
  [/\b(?:provenance|source)\b/i, 'Document source provenance missing'],
  [/\b(?:sha-?256|checksum|hash digest)\b/i, 'Content digest/checksum missing'],
  [/\breview(?:er|ed)?\b/i, 'Independent document reviewer missing'],
  [/\b(?:approval|approved?)\b/i, 'Approval checkpoint missing'],
  [/\bretention\b/i, 'Retention classification missing'],
];

const CLAIMED_DIGESTS = /\b0x[a-z0-9]{8,}\b/gi;
const DIGEST = /^0x[0-9a-f]{64}$/i;

/** Small models like to invent something that looks like a digest. */
export const claimsFalseDigest = (text: string): boolean =>
  text.match(CLAIMED_DIGESTS)?.some((claimed) => !DIGEST.test(claimed)) ?? false;

/** `passed` is null for a role that has no verifier. */
const check = (passed: boolean | null, failures: readonly string[]) =>
  ({
    passed,
    failures,
    verifier: DOMAIN_VERIFIER_VERSION,
    notProfessionalCertification: true,
  }) as const;

export function verifyDocumentControlArtifact(answer?: unknown) {
  const text = textOf(answer);
  const failures = CONTROLLED_DOCUMENT_ELEMENTS.flatMap(([present, missing]) =>
    present.test(text) ? [] : [missing],
  );
  if (claimsFalseDigest(text)) failures.push('Invalid claimed SHA-256 sample digest');
  return check(failures.length === 0, failures);
}

export const verifyRoleArtifact = (roleId: string, answer?: unknown) =>
  roleId === 'document-controller'
    ? verifyDocumentControlArtifact(answer)
    : {
        ...check(null, []),
        reason: 'No independently reviewed machine-verifiable domain artifact test yet',
      };
