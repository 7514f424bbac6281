import type { FeatureOrganization } from './common/feature-organizations.js';

declare const organizations: Readonly<
  Record<'maker' | 'soapClient' | 'scoutGroup', FeatureOrganization> & {
    /**
     * The e-mail address that the account recovery dialog fills in when the sign-in form has none.
     */
    recoveryEmail?: string;
  }
>;
export = organizations;
