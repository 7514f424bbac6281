// The node runs this module too.

// The register's content. AI employees get the texts as evidence, so each says to whom the law
// applies, what it asks for and what stays with an authorized human. A text changes only together
// with the pack version and its verification date.

export interface LawEntry {
  readonly id: string;
  readonly name: string;
  /** The jurisdiction or class of organization that the law applies to. */
  readonly scope: string;
  /** Words of the tasks that the law bears on. */
  readonly topics: string;
  /** The official source. */
  readonly url: string;
  readonly text: string;
}

export const ENTRIES = [
  {
    id: 'ca-cbca',
    name: 'Canada Business Corporations Act',
    scope: 'federal-corporation',
    topics:
      'incorporation governance records directors shareholders filing ownership holding company annual return',
    url: 'https://ised-isde.canada.ca/site/corporations-canada/en/business-corporations/corporate-records-and-other-corporate-obligations',
    text: 'Corporations incorporated federally must keep their articles, by-laws, minutes, resolutions and securities register in Canada, file an annual return with Corporations Canada within 60 days after each anniversary date, and report changes of directors within 15 days. An AI employee may prepare these records but must not file them, sign resolutions or change the registers without an authorized director or officer.',
  },
  {
    id: 'ca-isc',
    name: 'Federal individuals with significant control disclosure',
    scope: 'federal-corporation',
    topics:
      'beneficial ownership isc shareholders corporate control holding companies annual disclosure',
    url: 'https://ised-isde.canada.ca/site/corporations-canada/en/individuals-significant-control-file-your-information',
    text: 'Most private CBCA corporations must keep a register of individuals with significant control, such as those who hold 25% or more of the shares by votes or value, and file its information with Corporations Canada every year and within 15 days of a change. An AI employee must not decide who has control, conceal an owner, or file or disclose this personal information without an authorized human.',
  },
  {
    id: 'ca-cnca',
    name: 'Canada Not-for-profit Corporations Act',
    scope: 'federal-nonprofit',
    topics:
      'non profit nonprofit not for profit society members board bylaws governance incorporation charities',
    url: 'https://ised-isde.canada.ca/site/corporations-canada/en/not-profit-corporations/your-reporting-obligations-under-canada-not-profit-corporations-act-nfp-act',
    text: 'Federal not-for-profit corporations must keep by-laws, minutes and registers of members, directors and officers, hold annual meetings of members, file an annual return within 60 days after each anniversary date and report changes of directors within 15 days. An AI employee must not file returns, admit or remove members, or adopt by-laws without the board or members who hold that power.',
  },
  {
    id: 'ca-charities',
    name: 'CRA registered charity operating and T3010 rules',
    scope: 'registered-charity',
    topics:
      'charities donation receipt charity fundraising cra t3010 tax exempt disbursement annual reports',
    url: 'https://www.canada.ca/en/revenue-agency/services/charities-giving/charities/operating-a-registered-charity/filing-t3010-charity-return/when-file.html',
    text: 'Registered charities must file Form T3010 with financial statements within six months after the end of each fiscal period, meet their disbursement quota, and issue official donation receipts only for eligible gifts; late filing can cost the registration. An AI employee must not issue receipts, file the return or claim charitable status without an authorized human.',
  },
  {
    id: 'ca-charity-records',
    name: 'CRA registered charity books and records',
    scope: 'registered-charity',
    topics: 'charity donations records receipts tax reporting fund spending audits t3010 retention',
    url: 'https://www.canada.ca/en/revenue-agency/services/charities-giving/charities/operating-a-registered-charity/books-records.html',
    text: 'Registered charities must keep adequate books and records, in English or French, at the Canadian address on file with the CRA: copies of most official donation receipts for two years after the calendar year of the gift, and ledgers and financial records for six years after the tax year they relate to. An AI employee must not alter, backdate or destroy a record, or decide that its retention period is over.',
  },
  {
    id: 'ca-npo',
    name: 'CRA non-profit organization and T1044 distinctions',
    scope: 'nonprofit',
    topics: 'nonprofit not for profit npo society scouts charity tax return t1044 exempt',
    url: 'https://www.canada.ca/en/revenue-agency/services/forms-publications/publications/t4117.html',
    text: 'A club, society or association run solely for a purpose other than profit can be exempt from income tax without being a registered charity. Depending on its income, its assets and earlier filings it must file Form T1044 within six months after its fiscal period, and if incorporated usually a T2 return as well. An AI employee must not promise tax receipts, decide on the exemption or file a return.',
  },
  {
    id: 'ca-sole',
    name: 'CRA sole proprietorship legal status',
    scope: 'sole-proprietorship',
    topics:
      'sole proprietor sole proprietorship owner personal liability income tax registration gst',
    url: 'https://www.canada.ca/en/revenue-agency/services/tax/businesses/small-businesses-self-employed-income/setting-your-business/sole-proprietorship.html',
    text: 'A sole proprietorship is not a legal person apart from its owner, who is personally liable for its debts, reports its income on a personal T1 return and must register for GST/HST once taxable revenues pass the small-supplier limit. An AI employee must not describe the business as incorporated, commit the owner to a debt or contract, or file or register anything without the owner.',
  },
  {
    id: 'ca-holdco',
    name: 'CRA corporation structure and T2 obligations',
    scope: 'business-corporation',
    topics: 'holding company holdco subsidiary corporation dividend taxation t2 tax accounts',
    url: 'https://www.canada.ca/en/revenue-agency/services/tax/businesses/topics/corporations/corporation-income-tax-return.html',
    text: 'Corporations resident in Canada, holding companies and subsidiaries included, must each file a T2 return within six months after every tax year, even when inactive or without tax to pay; registered charities are among the few exceptions. An AI employee must keep the accounts of related companies apart and must not declare dividends, move money between companies or file a return without an authorized human.',
  },
  {
    id: 'ca-bc-bca',
    name: 'British Columbia Business Corporations Act',
    scope: 'bc-corporation',
    topics:
      'bc corporation bc business limited directors shareholders holding private corporate records',
    url: 'https://www.bclaws.gov.bc.ca/civix/document/id/complete/statreg/02057_00',
    text: 'Companies incorporated in British Columbia must keep their articles, minutes, central securities register and register of directors at a records office, private companies also a transparency register of significant individuals, and file an annual report within two months after each anniversary. An AI employee must not file reports, issue or transfer shares, or sign for directors or shareholders.',
  },
  {
    id: 'ca-bc-societies',
    name: 'British Columbia Societies Act',
    scope: 'bc-society',
    topics: 'bc society nonprofit non profit group charity scouts board agm annual report',
    url: 'https://www.bclaws.gov.bc.ca/civix/document/id/complete/statreg/15018_01',
    text: 'Societies incorporated in British Columbia must keep their constitution, bylaws, minutes, financial statements and registers of directors and members, hold an annual general meeting each calendar year and file an annual report within 30 days after it. An AI employee must not file reports, change bylaws, spend funds or make decisions that belong to the directors or the members.',
  },
  {
    id: 'ca-bc-pipa',
    name: 'British Columbia Personal Information Protection Act',
    scope: 'bc-private',
    topics:
      'personal information privacy pipa bc human volunteers employees nonprofit consent data collection disclosure',
    url: 'https://www.bclaws.gov.bc.ca/civix/document/id/complete/statreg/03063_01',
    text: 'Private organizations in British Columbia, nonprofits included, must tell people why they collect personal information, obtain consent unless the Act provides otherwise, use it only for reasonable purposes and protect it with reasonable security; volunteers count as employees. An AI employee must not collect, combine or disclose personal information beyond the purpose that an authorized human approved.',
  },
  {
    id: 'ca-pipeda',
    name: 'Federal PIPEDA and transborder personal information',
    scope: 'canada-commercial',
    topics:
      'pipeda federal privacy consumer information commercial interprovincial crossborder breach consent',
    url: 'https://www.priv.gc.ca/en/privacy-topics/privacy-laws-in-canada/the-personal-information-protection-and-electronic-documents-act-pipeda/pipeda_brief/',
    text: 'PIPEDA governs personal information in commercial activities: always when it crosses a provincial or national border, and within a province unless that province has a substantially similar law. It requires meaningful consent, limited collection, safeguards and accountability for data sent to processors. An AI employee must not transfer or disclose personal information without an authorized human.',
  },
  {
    id: 'ca-pipeda-breach',
    name: 'Federal PIPEDA breach reporting',
    scope: 'pipeda-breach',
    topics:
      'privacy breach incident leak cybersecurity reporting exposure significant harm notify records',
    url: 'https://www.priv.gc.ca/en/privacy-topics/privacy-for-businesses/privacy-breaches-at-your-business/gd_pb_201810/',
    text: 'Organizations subject to PIPEDA must report a breach of security safeguards that poses a real risk of significant harm to the Privacy Commissioner of Canada and notify the people affected as soon as feasible, and must keep a record of every breach for two years. An AI employee must alert a responsible human at once and must not conceal a breach, judge the risk alone or send the notices itself.',
  },
  {
    id: 'ca-bc-breach',
    name: 'BC OIPC private-sector breach response guidance',
    scope: 'bc-private',
    topics: 'bc privacy breach incidents notify investigation data leak exposure',
    url: 'https://www.oipc.bc.ca/documents/guidance-documents/1361',
    text: "The Information and Privacy Commissioner for British Columbia advises private organizations to contain a privacy breach, evaluate its risks, notify affected people and the Commissioner's office where harm is possible, and prevent a repeat. An AI employee must preserve the evidence and alert a responsible human, and must not delete traces, contact affected people or close the incident.",
  },
  {
    id: 'ca-casl',
    name: 'Canada Anti-Spam Legislation (CASL)',
    scope: 'canada-messaging',
    topics:
      'send email marketing message commercial sms text newsletter sponsorship fundraising unsubscribe consent',
    url: 'https://crtc.gc.ca/eng/com500/faq500.htm',
    text: 'Whoever sends a commercial email, text or similar message to or from Canada needs express or implied consent and must be able to prove it, identify the sender with contact information, and offer an unsubscribe mechanism that takes effect within 10 business days. An AI employee may draft messages but must not send them, add recipients or assume consent without an authorized human.',
  },
  {
    id: 'ca-bc-employment',
    name: 'BC Employment Standards Act',
    scope: 'bc-employment',
    topics:
      'employee payroll pay vacation wages overtime hours hiring leave termination employment hr records',
    url: 'https://www.bclaws.gov.bc.ca/civix/document/id/complete/statreg/96113_01',
    text: 'The Act sets minimum standards for most provincially regulated employees in British Columbia: wages, hours, overtime, statutory holidays, vacation, leaves and notice or pay on termination. Employers must give wage statements and keep payroll records for four years. An AI employee must not set pay, refuse a leave, or hire, discipline or dismiss anyone; an authorized human decides.',
  },
  {
    id: 'ca-bc-ohs',
    name: 'BC Workers Compensation Act and OHS duties',
    scope: 'bc-workplace-safety',
    topics:
      'safety work injury hazard accident emergency equipment ohs workers compensation workplace employer',
    url: 'https://www.worksafebc.com/en/law-policy/occupational-health-safety/searchable-ohs-regulation/workers-compensation-act',
    text: 'Employers in British Columbia must ensure the health and safety of their workers, remedy hazards, inform, train and supervise, report deaths and serious injuries to WorkSafeBC immediately and investigate incidents. An AI employee must pass on every hazard or injury to a responsible human at once and must not declare work safe, direct hazardous work or withhold a report.',
  },
  {
    id: 'ca-bc-human-rights',
    name: 'BC Human Rights Code',
    scope: 'bc-human-rights',
    topics:
      'employment recruiting hire disability discrimination harassment accommodations workplace human rights',
    url: 'https://bchumanrights.ca/human-rights/human-rights-in-bc/',
    text: 'The Code forbids discrimination in employment, housing and public services in British Columbia on grounds such as race, Indigenous identity, religion, sex, gender identity, age, family status and disability, and requires accommodation up to undue hardship. An AI employee must not rank or reject people by such characteristics, nor decide on an accommodation or complaint; an authorized human does.',
  },
  {
    id: 'ca-federal-labour',
    name: 'Canada Labour Code federal sector',
    scope: 'federal-employment',
    topics: 'federally regulated employee labour labour code collective bargaining workplace leave',
    url: 'https://laws-lois.justice.gc.ca/eng/acts/L-2/',
    text: 'The Code covers federally regulated workplaces such as banks, telecommunications, airlines and interprovincial transport, instead of provincial employment law: collective bargaining in Part I, occupational health and safety in Part II, hours, wages, leaves and termination in Part III. An AI employee must not bargain, discipline, dismiss or decide which law applies without an authorized human.',
  },
  {
    id: 'ca-fintrac',
    name: 'FINTRAC reporting-entity compliance',
    scope: 'covered-reporting-entity',
    topics:
      'banking money laundering crypto financial compliance reporting entity fintrac suspicious transactions',
    url: 'https://fintrac-canafe.canada.ca/guidance-directives/compliance-conformite/Guide4/4-eng',
    text: 'Reporting entities such as financial institutions, money services businesses and real estate brokers need a compliance program: a compliance officer, written policies, a risk assessment, training and an effectiveness review at least every two years. An AI employee must not decide whether a transaction is suspicious, file or withhold a report, or tell a client that one was made.',
  },
  {
    id: 'ca-competition',
    name: 'Competition Act deceptive marketing rules',
    scope: 'canada-commercial',
    topics:
      'advertising marketing misleading claims product website social price promotional public claims',
    url: 'https://competition-bureau.canada.ca/en/deceptive-marketing-practices/types-deceptive-marketing-practices/false-or-misleading-representations-and-deceptive-marketing-practices',
    text: 'Anyone who promotes a product or business interest in Canada must not make materially false or misleading claims; the general impression counts as well as the literal words, and performance claims need adequate and proper testing beforehand. An AI employee must not publish claims, prices or testimonials, or invent proof for them, without evidence and the approval of an authorized human.',
  },
  {
    id: 'ca-federal-privacy-act',
    name: 'Privacy Act for federal public institutions',
    scope: 'federal-public',
    topics: 'privacy act federal government crown agency department public bodies',
    url: 'https://laws-lois.justice.gc.ca/eng/acts/P-21/',
    text: 'Federal departments, agencies and Crown corporations may collect only personal information that relates directly to their programs, must as a rule tell people the purpose, use and disclose it only as the Act permits, and give individuals access to their own records. An AI employee must not collect or disclose such information, or answer an access request, without an authorized official.',
  },
  {
    id: 'ca-bc-foippa',
    name: 'BC Freedom of Information and Protection of Privacy Act',
    scope: 'bc-public',
    topics:
      'foippa bc municipal government council public body school district personal information',
    url: 'https://www.bclaws.gov.bc.ca/civix/document/id/complete/statreg/96165_00',
    text: 'Public bodies in British Columbia, such as ministries, municipalities, school districts and health authorities, must answer requests for records, collect personal information only as the Act authorizes, protect it, assess the privacy impact of initiatives and give notice of breaches that could cause significant harm. An AI employee must not release, withhold or destroy records without an authorized official.',
  },
] as const satisfies readonly LawEntry[];

export type LawId = (typeof ENTRIES)[number]['id'];
