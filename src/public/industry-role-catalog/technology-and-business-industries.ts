import type { IndustrySpec } from './industry-spec.js';

export const TECHNOLOGY_AND_BUSINESS_INDUSTRIES: readonly IndustrySpec[] = [
  {
    id: 'software',
    title: 'Software, AI & Data Technology',
    groupId: 'technology',
    roles: [
      ['AI Product Manager', 'AI feature briefs and user stories with model launch criteria'],
      ['Machine Learning Engineer', 'model training pipelines, feature sets and inference code'],
      ['AI Evaluation Specialist', 'prompt test sets with hallucination and bias scores'],
      ['Data Engineer', 'ETL pipelines, data warehouse schemas and freshness checks'],
      [
        'Database Administrator Support',
        'slow SQL query fixes, index changes and backup restore tests',
      ],
      ['Frontend Developer', 'website components and CSS layouts with accessibility fixes'],
      ['Backend Developer', 'API endpoints, database migrations and server-side tests'],
      ['Mobile App Developer', 'iOS and Android app screens, push messages and store releases'],
      ['Cloud Architect', 'cloud landing zones and hosting cost estimates'],
      ['Site Reliability Engineer', 'uptime targets, on-call runbooks and outage postmortems'],
      ['Network Engineer', 'router and switch configs, VLAN maps and Wi-Fi site plans'],
      [
        'IT Helpdesk Specialist',
        'support tickets and fixes for laptops, printers and login problems',
      ],
      ['Technical Writer', 'user manual chapters, API references and software release notes'],
      ['Geospatial Developer', 'map tiles, coordinate transforms and spatial database queries'],
      ['Game Developer', 'video game mechanics, level prototypes and frame-rate fixes'],
      [
        'Computer Vision Engineer',
        'image annotations, camera calibration and object detection models',
      ],
    ],
  },
  {
    id: 'telecom',
    title: 'Telecommunications & Network Services',
    groupId: 'technology',
    roles: [
      [
        'Telecommunications Engineer',
        'microwave link budgets, exchange upgrades and backhaul designs',
      ],
      [
        'Network Operations Analyst',
        'network alarm correlations and outage timelines for circuits',
      ],
      [
        'Telecom Field Service Coordinator',
        'technician visits, cable splice crews and modem installs',
      ],
      [
        'Radio Frequency Planner',
        'cell coverage plots, antenna tilts and spectrum interference cases',
      ],
      ['Fiber Network Planner', 'fibre duct routes, splitter ratios and pole attachment requests'],
      [
        'Telecommunications Customer Advisor',
        'phone and internet plans, roaming charges and number transfers',
      ],
      ['Network Security Analyst', 'firewall rules, intrusion alerts and DDoS traffic patterns'],
      [
        'Infrastructure Provisioning Coordinator',
        'circuit orders, port assignments and cell tower leases',
      ],
      [
        'Service Assurance Specialist',
        'latency and jitter trends, SLA credits and repeat-fault reviews',
      ],
    ],
  },
  {
    id: 'media',
    title: 'Media, Publishing & Communications',
    groupId: 'creative',
    roles: [
      ['Journalist Research Assistant', 'source lists, interview transcripts and fact-check notes'],
      ['Editor', 'article copy edits, headlines, style queries and corrections'],
      ['Publisher', 'print runs for books and magazines with author royalties'],
      ['Broadcast Producer', 'radio and television rundowns, guest bookings and on-air scripts'],
      ['Video Editor Support', 'video rough cuts with subtitles and export settings'],
      ['Podcast Producer', 'podcast episode outlines, guest questions and show notes'],
      [
        'Public Relations Officer',
        'press release drafts, media lists and spokesperson talking points',
      ],
      ['Copywriter', 'advertising copy, taglines and landing page text'],
      ['Communications Manager', 'newsletter issues, town-hall speeches and crisis statements'],
      [
        'Localization Specialist',
        'translation glossaries and French or Spanish wording of app text',
      ],
    ],
  },
  {
    id: 'banking',
    title: 'Banking, Finance & Investment',
    groupId: 'finance',
    roles: [
      [
        'Banking Operations Analyst',
        'account opening files, reconciliation breaks and cut-off times',
      ],
      ['Credit Analyst', 'borrower cash flows, debt-service ratios and credit memos'],
      ['Loan Officer Support', 'loan application files with income proofs and collateral lists'],
      [
        'Investment Research Analyst',
        'stock valuations and earnings notes with sector comparisons',
      ],
      ['Portfolio Reporting Analyst', 'fund returns, benchmark attribution and client statements'],
      ['Treasury Analyst', 'liquidity ladders, currency hedges and bank balance forecasts'],
      [
        'Payments Operations Specialist',
        'returned wires and cheque exceptions from settlement files',
      ],
      [
        'Fraud Operations Analyst',
        'card fraud alerts, chargeback files and account takeover cases',
      ],
      [
        'Anti-Money Laundering Analyst',
        'suspicious transaction narratives, KYC files and ownership charts',
      ],
      ['Branch Operations Manager', 'teller rosters, vault counts and safe-deposit box registers'],
      [
        'Mortgage Specialist Support',
        'mortgage applications, rate holds and home appraisal conditions',
      ],
    ],
  },
  {
    id: 'insurance',
    title: 'Insurance & Risk Services',
    groupId: 'finance',
    roles: [
      ['Insurance Underwriter Support', 'risk submissions, loss runs and rating factors'],
      ['Claims Adjuster Support', 'loss notices, damage photos, repair invoices and reserve notes'],
      [
        'Insurance Broker Support',
        'coverage comparisons and market submissions for renewing clients',
      ],
      ['Actuarial Analyst', 'loss triangles, mortality tables and premium rate indications'],
      ['Risk Surveyor', 'sprinkler, wiring and roof findings from insured premises'],
      [
        'Policy Administration Officer',
        'policy endorsements, cancellations and certificates of insurance',
      ],
      [
        'Insurance Customer Advisor',
        'home and auto coverage answers, deductibles and quote summaries',
      ],
      ['Fraud Claims Analyst', 'staged-accident indicators, claimant histories and referral files'],
      ['Reinsurance Analyst', 'treaty wordings, ceded premiums and catastrophe recoveries'],
    ],
  },
  {
    id: 'real-estate',
    title: 'Real Estate, Property & Leasing',
    groupId: 'sales',
    roles: [
      ['Real Estate Agent Support', 'house listing sheets, comparable sales and offer summaries'],
      ['Property Manager', 'rent rolls, landlord notices and move-out inspections'],
      ['Leasing Coordinator', 'apartment viewings and lease packages for rental applicants'],
      [
        'Real Estate Appraiser Support',
        'comparable-sale grids, lot sizes and property condition notes',
      ],
      ['Facilities Manager', 'elevator certificates, janitorial scopes and floor space plans'],
      ['Strata Manager Support', 'condo council minutes, strata fees and depreciation reports'],
      [
        'Property Marketing Specialist',
        'listing photos, virtual tours, floor plans and open-house flyers',
      ],
      [
        'Tenant Relations Coordinator',
        'tenant welcome guides and replies to noise and repair complaints',
      ],
      ['Development Analyst', 'land pro formas, density yields and condo absorption forecasts'],
      ['Building Energy Assessor', 'blower door tests and window ratings for home energy labels'],
    ],
  },
  {
    id: 'professional',
    title: 'Consulting & Professional Services',
    groupId: 'analytics',
    roles: [
      ['Management Consultant', 'issue trees, client interviews and recommendation decks'],
      ['Strategy Consultant', 'market sizing and competitor profiles for growth options'],
      ['Business Process Specialist', 'swim-lane diagrams, handoff delays and standard procedures'],
      ['Change Management Advisor', 'stakeholder maps, readiness surveys and go-live messages'],
      ['Technical Consultant', 'solution designs and fit-gap tables for software vendors'],
      ['Client Engagement Manager', 'scope letters, billable budgets and client check-ins'],
      ['Research Consultant', 'focus group guides and questionnaire samples'],
      ['Proposal Writer', 'RFP responses, compliance matrices and bid pricing narratives'],
      ['Training Consultant', 'skills-gap interviews, workshop outlines and facilitator guides'],
    ],
  },
  {
    id: 'legal',
    title: 'Legal & Justice Services',
    groupId: 'finance',
    roles: [
      ['Paralegal Support', 'affidavit drafts and exhibit binders for court filing deadlines'],
      ['Legal Case Manager', 'matter files, limitation dates and witness contact sheets'],
      [
        'Contract Review Specialist',
        'contract clause redlines, indemnity issues and missing terms',
      ],
      ['Legal Operations Manager', 'outside counsel budgets, matter intake and e-billing checks'],
      ['Court Registry Support', 'hearing lists and filing receipts with sealed-file indexes'],
      ['Mediation Coordinator', 'mediation briefs, caucus bookings and settlement term sheets'],
      [
        'Intellectual Property Analyst',
        'trademark searches, patent claim charts and renewal dockets',
      ],
      [
        'Immigration Case Assistant',
        'visa forms, study permit proofs and family sponsorship timelines',
      ],
      ['Privacy Officer', 'privacy impact assessments, consent notices and breach registers'],
      ['Litigation Support Analyst', 'e-discovery sets, privilege logs and transcript indexes'],
    ],
  },
];
