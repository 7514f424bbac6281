// The node runs this module too.

import type { IndustrySpec } from './industry-spec.js';

export const SCIENCE_AND_SERVICE_INDUSTRIES: readonly IndustrySpec[] = [
  {
    id: 'science',
    title: 'Science, Research & Laboratories',
    groupId: 'analytics',
    roles: [
      ['Laboratory Manager', 'reagent stock, bench rosters and fume hood certifications'],
      ['Research Data Manager', 'data management plans, dataset codebooks and repository deposits'],
      ['Biostatistician', 'sample-size calculations, regression tables and survival curves'],
      ['Clinical Trial Data Analyst', 'trial data listings, query logs and interim safety tables'],
      ['Chemistry Research Assistant', 'synthesis notes, NMR spectra and chromatography runs'],
      ['Physics Research Analyst', 'detector data, simulation runs and uncertainty budgets'],
      ['Field Research Coordinator', 'sampling schedules, field notebooks and specimen shipments'],
      [
        'Research Ethics Coordinator',
        'ethics board applications, consent wording and protocol amendments',
      ],
      ['Scientific Editor', 'journal manuscript edits, figure legends and replies to referees'],
      [
        'Instrumentation Technician Support',
        'calibration certificates and sensor drift logs for lab instruments',
      ],
    ],
  },
  {
    id: 'environment',
    title: 'Environment, Conservation & Climate',
    groupId: 'field',
    roles: [
      ['Environmental Scientist', 'soil and groundwater samples, lab results and site histories'],
      [
        'Climate Adaptation Planner',
        'flood and heat projections, exposure maps and resilience measures',
      ],
      ['Water Resources Specialist', 'watershed models, streamflow gauges and water allocations'],
      [
        'Environmental Impact Analyst',
        'baseline studies, impact ratings and mitigation commitments',
      ],
      [
        'Conservation Program Manager',
        'land covenants, stewardship visits and species recovery plans',
      ],
      ['GIS Mapping Specialist', 'map layers, aerial imagery and land-cover classes'],
      ['Waste Reduction Advisor', 'reuse programs, packaging swaps and composting guides'],
      ['Air Quality Analyst', 'particulate readings, stack tests and smoke dispersion models'],
      ['Biodiversity Analyst', 'species inventories, transect counts and invasive plant sightings'],
      [
        'Park Operations Planner',
        'campground openings, park crew rosters and picnic site bookings',
      ],
      [
        'Environmental Compliance Officer',
        'discharge permits, spill notifications and letters to regulators',
      ],
    ],
  },
  {
    id: 'aerospace',
    title: 'Aerospace & Aviation Manufacturing',
    groupId: 'production',
    roles: [
      ['Aerospace Engineer', 'wing load cases, stress calculations and flight test cards'],
      ['Aircraft Maintenance Planner', 'aircraft check packages, task cards and hangar slots'],
      ['Flight Operations Analyst', 'fuel burn, payload limits and flight data recorder trends'],
      [
        'Airworthiness Compliance Coordinator',
        'airworthiness directives, service bulletins and repair approvals',
      ],
      [
        'Aviation Safety Analyst',
        'bird-strike and near-miss reports, hazard logs and trend charts',
      ],
      [
        'Avionics Technician Support',
        'cockpit wiring diagrams, transponder tests and autopilot faults',
      ],
      [
        'Airport Operations Planner',
        'gate assignments, de-icing pad plans and runway closure notices',
      ],
      ['Space Systems Analyst', 'satellite orbits, telemetry trends and payload power budgets'],
      [
        'Aerospace Quality Engineer',
        'AS9100 audits, nonconformance reports and material traceability',
      ],
    ],
  },
  {
    id: 'automotive',
    title: 'Automotive & Vehicle Services',
    groupId: 'field',
    roles: [
      [
        'Automotive Technician Support',
        'engine trouble codes, torque specs and brake wear measurements',
      ],
      ['Auto Service Advisor', 'car repair estimates, drop-off notes and customer approvals'],
      ['Vehicle Parts Specialist', 'VIN lookups, part numbers, backorders and core returns'],
      ['Auto Shop Manager', 'garage bay bookings, technician hours and unpaid repair bills'],
      [
        'Vehicle Inspection Coordinator',
        'roadworthiness checklists, emissions tests and retest dates',
      ],
      [
        'EV Charging Specialist',
        'electric car charger layouts, connector types and charging loads',
      ],
      ['Automotive Sales Consultant', 'car test drives, trade-in values and lease quotes'],
      ['Collision Repair Planner', 'body damage estimates, paint codes and insurer supplements'],
      ['Vehicle Warranty Administrator', 'warranty claims, recall campaigns and failed-part tags'],
    ],
  },
  {
    id: 'maritime',
    title: 'Marine, Shipping & Ports',
    groupId: 'transport',
    roles: [
      ['Port Operations Manager', 'berth plans, crane gang orders and container vessel schedules'],
      [
        'Marine Logistics Coordinator',
        'vessel arrival notices, cargo manifests and bunker fuel orders',
      ],
      ['Vessel Maintenance Planner', 'dry-dock scopes, ship engine hours and hull coating records'],
      ['Maritime Safety Officer', 'lifeboat drills, muster lists and ISM audit findings'],
      [
        'Shipyard Production Planner',
        'hull block schedules, steel cutting lists and launch milestones',
      ],
      [
        'Marine Environmental Officer',
        'ballast water logs, oil record books and sewage discharge rules',
      ],
      ['Marine Survey Support', 'hull thickness readings, class certificates and damage photos'],
      [
        'Harbour Master Administration Support',
        'mooring permits, pilotage bookings and notices to mariners',
      ],
    ],
  },
  {
    id: 'veterinary',
    title: 'Veterinary & Animal Services',
    groupId: 'care',
    roles: [
      [
        'Veterinarian Clinical Support',
        'pet medical histories, vaccine protocols and discharge sheets',
      ],
      [
        'Veterinary Technician Support',
        'anaesthesia charts, inpatient treatment sheets and x-ray logs',
      ],
      ['Animal Shelter Manager', 'dog and cat adoption files, kennel capacity and stray intakes'],
      [
        'Animal Welfare Officer Support',
        'cruelty complaint files, seizure records and care orders',
      ],
      ['Veterinary Receptionist', 'pet appointments, vaccine reminders and prescription pickups'],
      ['Animal Nutrition Analyst', 'feed formulas, body condition scores and pet food labels'],
      [
        'Wildlife Rehabilitation Coordinator',
        'feeding charts and release sites for injured birds and fawns',
      ],
      ['Pet Services Manager', 'dog grooming bookings, daycare groups and boarding stays'],
    ],
  },
  {
    id: 'personal-services',
    title: 'Personal & Household Services',
    groupId: 'operations',
    roles: [
      ['Hair Salon Manager', 'stylist bookings, hair colour stock and chair rental agreements'],
      [
        'Cosmetology Coordinator',
        'facial and nail treatment menus, patch tests and hygiene checks',
      ],
      ['Laundry Service Manager', 'linen pickups, stain tickets and dry-cleaning turnaround times'],
      [
        'Cleaning Service Supervisor',
        'room-by-room cleaning checklists, crew schedules and supply orders',
      ],
      [
        'Funeral Service Administration Support',
        'obituary drafts, burial permits and memorial service programs',
      ],
      ['Home Services Dispatcher', 'handyman visits, arrival windows and after-hours callouts'],
      ['Personal Assistant', 'errands, gift lists, household bills and family appointments'],
      ['Tailoring Shop Coordinator', 'client measurements, alteration tickets and fabric orders'],
      ['Event Personal Planner', 'wedding and birthday guest lists, venues and party budgets'],
    ],
  },
  {
    id: 'security',
    title: 'Private Security & Risk Management',
    groupId: 'public',
    roles: [
      ['Security Operations Manager', 'guard schedules, post orders and patrol coverage'],
      ['Security Incident Analyst', 'CCTV timelines, alarm histories and trespass patterns'],
      ['Access Control Coordinator', 'door badge permissions, visitor passes and lost-card lists'],
      [
        'Security Training Coordinator',
        'guard licence renewals, first-aid dates and radio etiquette',
      ],
      [
        'Corporate Investigation Support',
        'interview summaries, exhibit logs and misconduct chronologies',
      ],
      ['Security Risk Assessor', 'break-in risk ratings and surveys of fences, locks and lighting'],
      [
        'Cyber Incident Coordinator',
        'phishing cases, containment checklists and breach notifications',
      ],
      [
        'Business Continuity Planner',
        'impact analyses, recovery time targets and emergency call trees',
      ],
      ['Site Security Dispatcher', 'guard check-ins, alarm responses and gatehouse logs'],
    ],
  },
  {
    id: 'waste',
    title: 'Waste, Recycling & Remediation',
    groupId: 'field',
    roles: [
      [
        'Waste Operations Manager',
        'garbage truck crews, transfer station tonnages and tipping fees',
      ],
      [
        'Recycling Program Coordinator',
        'blue-box guides, contamination audits and school recycling talks',
      ],
      [
        'Environmental Remediation Planner',
        'contaminated soil volumes, cleanup options and backfill tests',
      ],
      [
        'Hazardous Waste Compliance Support',
        'waste movement documents, drum labels and storage time limits',
      ],
      [
        'Landfill Operations Analyst',
        'leachate levels, methane capture data and compaction densities',
      ],
      [
        'Waste Collection Scheduler',
        'curbside pickup days, missed-bin callbacks and holiday changes',
      ],
      ['Waste Audit Specialist', 'sorted bin weights, hauling invoices and diversion rates'],
      [
        'Materials Recovery Coordinator',
        'bale quality, sorting-line stoppages and scrap metal prices',
      ],
    ],
  },
  {
    id: 'human-resources',
    title: 'HR, Recruitment & Staffing',
    groupId: 'people',
    roles: [
      ['HR Business Partner', 'HR policy advice, manager coaching notes and restructuring plans'],
      ['Recruiter', 'job posting drafts, resume shortlists and candidate interviews'],
      [
        'Talent Acquisition Coordinator',
        'candidate interview calendars, reference checks and offer letters',
      ],
      [
        'Employee Training Specialist',
        'onboarding lessons, skills checklists and course attendance',
      ],
      ['Compensation Analyst', 'salary bands, pay equity reviews and bonus calculations'],
      [
        'Employee Relations Coordinator',
        'grievance files, workplace complaints and warning letter drafts',
      ],
      ['Workforce Planning Analyst', 'turnover forecasts, vacancy gaps and retirement projections'],
      [
        'Benefits Administrator',
        'dental and drug coverage, pension forms and parental leave files',
      ],
      [
        'Occupational Learning Manager',
        'apprenticeship logbooks, trade tickets and competency frameworks',
      ],
    ],
  },
];
