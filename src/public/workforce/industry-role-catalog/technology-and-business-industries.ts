// The node runs this module too.

import type { IndustrySpec } from './industry-spec.js';

export const TECHNOLOGY_AND_BUSINESS_INDUSTRIES: readonly IndustrySpec[] = [
  {
    id: 'software',
    title: 'Software, AI & Data Technology',
    groupId: 'technology',
    roles: [
      ['AI Product Manager', 'AI feature briefs, user stories and model launch criteria'],
      ['Machine Learning Engineer', 'model training pipelines, feature sets and inference code'],
      ['AI Evaluation Specialist', 'prompt test sets, hallucination scores and bias findings'],
      ['Data Engineer', 'ETL pipelines, data warehouse schemas and freshness checks'],
      [
        'Database Administrator Support',
        'slow SQL query fixes, index changes and backup restore tests',
      ],
      ['Frontend Developer', 'website components, CSS layouts and accessibility fixes'],
      ['Backend Developer', 'API endpoints, database migrations and server-side tests'],
      [
        'Mobile App Developer',
        'iOS and Android app screens, push notifications and store releases',
      ],
      ['Cloud Architect', 'cloud landing zones, migration designs and hosting cost estimates'],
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
        'microwave link budgets, switch upgrades and backhaul designs',
      ],
      [
        'Network Operations Analyst',
        'network alarms, trouble tickets and circuit outage timelines',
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
        'circuit orders, port assignments and service activation dates',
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
      ['Publisher', 'book and magazine schedules, print runs and author royalties'],
      ['Broadcast Producer', 'radio and television rundowns, guest bookings and on-air scripts'],
      ['Video Editor Support', 'video rough cuts, subtitles and export settings'],
      ['Podcast Producer', 'podcast episode outlines, guest questions and show notes'],
      [
        'Public Relations Officer',
        'press release drafts, media lists and spokesperson talking points',
      ],
      ['Copywriter', 'advertising copy, taglines and landing page text'],
      ['Communications Manager', 'newsletter issues, town-hall speeches and crisis statements'],
      [
        'Localization Specialist',
        'French and Spanish translations, glossaries and localized app text',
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
      ['Loan Officer Support', 'loan application files, income documents and collateral lists'],
      ['Investment Research Analyst', 'stock valuations, earnings notes and sector comparisons'],
      ['Portfolio Reporting Analyst', 'fund returns, benchmark attribution and client statements'],
      ['Treasury Analyst', 'liquidity ladders, currency hedges and bank balance forecasts'],
      [
        'Payments Operations Specialist',
        'returned wires, cheque exceptions and settlement reconciliations',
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
      ['Insurance Broker Support', 'coverage comparisons, market submissions and client renewals'],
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
      ['Leasing Coordinator', 'apartment viewings, rental applications and lease packages'],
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
      ['Building Energy Assessor', 'blower door tests, window ratings and home energy labels'],
    ],
  },
  {
    id: 'professional',
    title: 'Consulting & Professional Services',
    groupId: 'analytics',
    roles: [
      ['Management Consultant', 'issue trees, client interviews and recommendation decks'],
      ['Strategy Consultant', 'market sizing, competitor profiles and growth options'],
      ['Business Process Specialist', 'swim-lane diagrams, handoff delays and standard procedures'],
      ['Change Management Advisor', 'stakeholder maps, readiness surveys and go-live messages'],
      ['Technical Consultant', 'solution designs, fit-gap tables and software vendor comparisons'],
      ['Client Engagement Manager', 'engagement letters, fee budgets and client status reports'],
      ['Research Consultant', 'questionnaire drafts, focus group guides and findings reports'],
      ['Proposal Writer', 'RFP responses, compliance matrices and bid pricing narratives'],
      ['Training Consultant', 'skills-gap interviews, workshop outlines and facilitator guides'],
    ],
  },
  {
    id: 'legal',
    title: 'Legal & Justice Services',
    groupId: 'finance',
    roles: [
      ['Paralegal Support', 'affidavit drafts, exhibit binders and court filing deadlines'],
      ['Legal Case Manager', 'matter files, limitation dates and witness contact sheets'],
      [
        'Contract Review Specialist',
        'contract clause redlines, indemnity issues and missing terms',
      ],
      ['Legal Operations Manager', 'outside counsel budgets, matter intake and e-billing checks'],
      ['Court Registry Support', 'hearing lists, filing receipts and sealed-file indexes'],
      ['Mediation Coordinator', 'mediation briefs, caucus bookings and settlement term sheets'],
      [
        'Intellectual Property Analyst',
        'trademark searches, patent claim charts and renewal dockets',
      ],
      [
        'Immigration Case Assistant',
        'visa applications, study permits and family sponsorship files',
      ],
      ['Privacy Officer', 'privacy impact assessments, consent notices and breach registers'],
      ['Litigation Support Analyst', 'e-discovery sets, privilege logs and transcript indexes'],
    ],
  },
];
