// The official pages that the records refer to.

const HEALTH_CANADA = 'https://www.canada.ca/en/health-canada/services';
const COSMETICS = `${HEALTH_CANADA}/consumer-product-safety/cosmetics`;
const INDUSTRY_GUIDES = `${HEALTH_CANADA}/consumer-product-safety/reports-publications/industry-professionals`;

export const SOURCES = {
  regulations: 'https://laws-lois.justice.gc.ca/eng/regulations/C.R.C.,_c._869/',
  notification: `${COSMETICS}/notification-cosmetics/guide.html`,
  notificationPortal: `${COSMETICS}/notification-cosmetics.html`,
  labeling: `${INDUSTRY_GUIDES}/labelling-cosmetics.html`,
  labelOverview: `${COSMETICS}/labelling.html`,
  hotlist: `${COSMETICS}/cosmetic-ingredient-hotlist-prohibited-restricted-ingredients/hotlist.html`,
  gmp: `${COSMETICS}/regulatory-information/good-manufacturing-practices.html`,
  recalls: `${INDUSTRY_GUIDES}/recalling-consumer-products-guide-industry.html`,
  incidents: `${HEALTH_CANADA}/consumer-product-safety/report-incident.html`,
  ifra: 'https://ifrafragrance.org/standards-library',
  fragrance: `${HEALTH_CANADA}/cosmetics/cosmetic-advertising-labelling-ingredients.html`,
} satisfies Readonly<Record<string, string>>;

export type SourceKey = keyof typeof SOURCES;
