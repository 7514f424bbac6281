import {
  MAKER_ORGANIZATION,
  SCOUT_GROUP_ORGANIZATION,
  SOAP_CLIENT_ORGANIZATION,
} from '../../../public/common/feature-organizations.js';

/** Employees, by name, whom a review team prefers. */
export interface ReviewerPreferences {
  /** By an organization's exact name; the best first. */
  readonly byOrganization: ReadonlyMap<string, readonly string[]>;
  /** Worth 20 points in every organization. */
  readonly qualityLeads: ReadonlySet<string>;
  /** Worth 18 points in every organization. */
  readonly complianceLeads: ReadonlySet<string>;
}

const SCOUT_TRAINER = 'Anders Gagnon';
const SCOUT_SAFEGUARDER = 'Renata Eriksen';

/** From the two packs' rosters; the scout group has none and hires from the directory. */
export const PREFERRED_REVIEWERS = {
  scoutGroup: [SCOUT_TRAINER, SCOUT_SAFEGUARDER, 'Corra', 'Verity'],
  maker: ['KELVO', 'Quenby', 'Corra', 'Verity', 'Wardell', 'Tessel'],
  soapClient: ['Honora', 'Ansel', 'Corra', 'Prudence', 'Bridie', 'Gwyneth'],
} as const;

export const REVIEWER_PREFERENCES: ReviewerPreferences = {
  // An organization that the installation doesn't name has an empty name here, which no real
  // organization has.
  byOrganization: new Map<string, readonly string[]>([
    [SCOUT_GROUP_ORGANIZATION.name, PREFERRED_REVIEWERS.scoutGroup],
    [MAKER_ORGANIZATION.name, PREFERRED_REVIEWERS.maker],
    [SOAP_CLIENT_ORGANIZATION.name, PREFERRED_REVIEWERS.soapClient],
  ]),
  qualityLeads: new Set(['KELVO', 'Honora', SCOUT_TRAINER]),
  complianceLeads: new Set([SCOUT_SAFEGUARDER, 'Verity', 'Ansel']),
};
