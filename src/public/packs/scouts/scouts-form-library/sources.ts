// The node runs this module too.

// Where the national association publishes what the library refers to. Its forms move now and then:
// where a form has no lasting address of its own, its key leads to the page that explains it.

/** The main web site, the help centre, the knowledge base and the file store. */
export const ASSOCIATION_HOSTS: readonly string[] = [
  'www.scouts.ca',
  'help.scouts.ca',
  'wiki.scouts.ca',
  'scoutsca.s3.amazonaws.com',
];

const MAIN = 'https://www.scouts.ca/';
const POLICIES = `${MAIN}resources/bpp/policies`;
const PROCEDURES = `${MAIN}resources/bpp/procedures`;
const ARTICLES = 'https://help.scouts.ca/hc/en-ca/articles';
const ALL_FORMS = `${ARTICLES}/360040100752-FAQ-Forms-and-Contracts`;

export const SOURCES = {
  library: MAIN,
  section: `${ARTICLES}/360000367086-FAQ-Program-Planning-Quality-`,
  ongoing: 'https://help.scouts.ca/hc/articles/360000367086',
  policy: `${ARTICLES}/360045809931-Policies-Standards-and-Procedures-FAQ`,
  aaf: `${POLICIES}/adventure-standards.html`,
  aafSupport: ALL_FORMS,
  erpJunior: `${POLICIES}/emergency-management-standard.html`,
  erpSenior: `${POLICIES}/emergency-management-standard.html`,
  consent: ALL_FORMS,
  holdIndividual: `${PROCEDURES}/non-member-individual-hold-harmless-agreement-procedure.html`,
  holdOrganization: `${PROCEDURES}/third-party-waivers-indemnification-and-hold-harmless-agreements-procedure.html`,
  incidentHistorical: `${PROCEDURES}/incident-reporting-procedure.html`,
  firstAid: `${POLICIES}/first-aid-standards.html`,
  international: `${POLICIES}/international-travel-standards.html`,
  fitness: ALL_FORMS,
  parentFeedback: MAIN,
  registration: `${ARTICLES}/12321804574356-How-to-register-or-renew-a-youth-participant`,
  volunteer: `${PROCEDURES}/volunteer-screening-procedure.html`,
  prc: `${ARTICLES}/15212396461332-Police-Record-Check-PRC-Submission-Process`,
  conduct: `${ARTICLES}/202941810-Code-of-Conduct-FAQ`,
  bringFriend: `${ARTICLES}/360000428083-Bring-a-Friend-FAQ`,
  travel: `${POLICIES}/transportation-standards.html`,
  finance: `${ARTICLES}/360040506591-Group-Financials-FAQ`,
  recognition: `${ARTICLES}/14838528097684-Recognition-FAQ`,
  path: `${ARTICLES}/212763026-Woodbadge-I-for-the-Canadian-Path-FAQ`,
  active: `${ARTICLES}/202504324-System-Terms-Glossary`,
  camps: MAIN,
} satisfies Readonly<Record<string, string>>;

export type SourceKey = keyof typeof SOURCES;
