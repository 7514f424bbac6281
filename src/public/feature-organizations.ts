// The organizations that have features of their own. Who they are is a setting of the installation
// (organizations.json beside this module); in a fresh one all are unset and match nothing.

import organizations from './organizations.json' with { type: 'json' };

/** An organization's id and its exact name; both empty when the installation has none. */
export interface FeatureOrganization {
  readonly id: string;
  readonly name: string;
}

export const MAKER_ORGANIZATION: FeatureOrganization = organizations.maker;
export const SOAP_CLIENT_ORGANIZATION: FeatureOrganization = organizations.soapClient;
export const SCOUT_GROUP_ORGANIZATION: FeatureOrganization = organizations.scoutGroup;

/** Whether an organization is the configured one, by id and by exact name. */
export function isFeatureOrganization(
  configured: FeatureOrganization,
  organization: { readonly id?: unknown; readonly name?: unknown } | null | undefined,
): boolean {
  return (
    configured.id !== '' &&
    configured.name !== '' &&
    organization?.id === configured.id &&
    organization.name === configured.name
  );
}
