/** Employees, by name, whom a review team prefers. */
export interface ReviewerPreferences {
  /** By an organization's exact name; the best first. */
  readonly byOrganization: ReadonlyMap<string, readonly string[]>;
  /** Worth 20 points in every organization. */
  readonly qualityLeads: ReadonlySet<string>;
  /** Worth 18 points in every organization. */
  readonly complianceLeads: ReadonlySet<string>;
}

/** The names are those that the industry packs give to their employees. */
export const REVIEWER_PREFERENCES: ReviewerPreferences = {
  byOrganization: new Map(),
  qualityLeads: new Set(),
  complianceLeads: new Set(),
};
