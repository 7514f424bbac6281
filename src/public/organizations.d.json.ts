import type { FeatureOrganization } from './common/feature-organizations.js';

declare const organizations: Readonly<
  Record<'maker' | 'soapClient' | 'scoutGroup', FeatureOrganization> & {
    /** Stands in the account recovery dialog when the sign-in form has no address. */
    recoveryEmail?: string;
  }
>;
export = organizations;
