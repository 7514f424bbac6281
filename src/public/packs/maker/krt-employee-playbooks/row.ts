/** No text ends with a full stop: lessons and role instructions add their own punctuation. */
export type PlaybookRow = readonly [
  name: string,
  project: string,
  mandate: string,
  workflow: string,
  deliverable: string,
  ordinaryScenario: string,
  adverseScenario: string,
  permissionScenario: string,
];
