// The node runs this module too.

import { BUILDING_AND_TRADE_INDUSTRIES } from './building-and-trade-industries.js';
import type { IndustrySpec } from './industry-spec.js';
import { LEISURE_AND_COMMUNITY_INDUSTRIES } from './leisure-and-community-industries.js';
import { OFFICE_AND_RESOURCE_INDUSTRIES } from './office-and-resource-industries.js';
import { PUBLIC_AND_CARE_INDUSTRIES } from './public-and-care-industries.js';
import { SCIENCE_AND_SERVICE_INDUSTRIES } from './science-and-service-industries.js';
import { TECHNOLOGY_AND_BUSINESS_INDUSTRIES } from './technology-and-business-industries.js';

/** Every industry with its roles, in catalog order. */
export const INDUSTRY_SPECS: readonly IndustrySpec[] = [
  ...OFFICE_AND_RESOURCE_INDUSTRIES,
  ...BUILDING_AND_TRADE_INDUSTRIES,
  ...TECHNOLOGY_AND_BUSINESS_INDUSTRIES,
  ...PUBLIC_AND_CARE_INDUSTRIES,
  ...LEISURE_AND_COMMUNITY_INDUSTRIES,
  ...SCIENCE_AND_SERVICE_INDUSTRIES,
];
