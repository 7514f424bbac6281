// The node runs this module too.

// What the registry knows about an organization: who it is in law, as far as that is recorded.

import { fieldsOf } from '../../common/fields.js';

const ENTITY_TYPES = [
  'unknown',
  'corporation',
  'holding-company',
  'nonprofit',
  'registered-charity',
  'sole-proprietorship',
  'family',
  'group',
  'public-body',
] as const;

const PROVINCES = [
  'unknown',
  'BC',
  'AB',
  'QC',
  'ON',
  'MB',
  'SK',
  'NS',
  'NB',
  'NL',
  'PE',
  'YT',
  'NT',
  'NU',
] as const;

const INCORPORATIONS = ['unknown', 'federal', 'bc', 'other-province'] as const;

export type EntityType = (typeof ENTITY_TYPES)[number];

/** An organization as pages and node know it; only its legal details are read. */
export type LegalOrganization = object | null | undefined;

const oneOf = <T extends string>(known: readonly T[], value: unknown): T | undefined =>
  known.find((candidate) => candidate === value);

/** The legal profile of an organization; what is missing or not recognized counts as unknown. */
export function legalProfile(organization: LegalOrganization) {
  const details = fieldsOf(organization);
  // "business" and "organization" say nothing about the legal form, so they aren't in the list.
  const kind = typeof details.kind === 'string' ? details.kind.trim().toLowerCase() : '';
  return Object.freeze({
    entityType: oneOf(ENTITY_TYPES, kind) ?? 'unknown',
    province: oneOf(PROVINCES, details.province) ?? 'unknown',
    incorporation: oneOf(INCORPORATIONS, details.incorporation) ?? 'unknown',
    charityRegistrationVerified: details.charityRegistrationVerified === true,
    commercialActivity: details.commercialActivity === true,
    federallyRegulated: details.federallyRegulated === true,
    legalStatusVerified: details.legalStatusVerified === true,
  });
}

export type LegalProfile = ReturnType<typeof legalProfile>;

/** What must be confirmed before anyone relies on the selected laws. */
export function legalApplicabilityWarnings(organization: LegalOrganization): string[] {
  const profile = legalProfile(organization);
  const { entityType } = profile;
  const warnings: string[] = [];
  if (!profile.legalStatusVerified) {
    warnings.push(
      'Organization legal entity type is unverified; Wovent cannot determine complete filing or professional obligations.',
    );
  }
  if (profile.province === 'unknown') {
    warnings.push(
      'Operating province is unverified; apply provincial privacy, employment and corporate rules only after confirmation.',
    );
  }
  if (
    profile.incorporation === 'unknown' &&
    ['corporation', 'holding-company', 'nonprofit'].includes(entityType)
  ) {
    warnings.push('Federal versus provincial incorporation has not been confirmed.');
  }
  if (
    !profile.charityRegistrationVerified &&
    ['nonprofit', 'registered-charity'].includes(entityType)
  ) {
    warnings.push(
      'Non-profit incorporation is not evidence of CRA registered charity status or tax receipting authority.',
    );
  }
  return warnings;
}
