// The node runs this module too.

import type { IndustrySpec } from './industry-spec.js';

export const OFFICE_AND_RESOURCE_INDUSTRIES: readonly IndustrySpec[] = [
  {
    id: 'executive',
    title: 'Executive Leadership & Governance',
    groupId: 'leadership',
    roles: [
      [
        'Chief Executive Officer',
        'corporate strategy papers, annual goals and shareholder letters',
      ],
      ['Chief Operating Officer', 'operating plans, capacity reviews and department scorecards'],
      ['Chief Financial Officer', 'annual budgets, cash forecasts, covenant tests and audit files'],
      ['Chief Technology Officer', 'technology roadmaps, architecture decisions and R&D budgets'],
      ['Chief Information Officer', 'IT strategy, system portfolios and data-centre budgets'],
      ['Chief People Officer', 'succession plans, engagement surveys and headcount budgets'],
      ['Chief Marketing Officer', 'brand strategy, marketing budgets and market-share targets'],
      ['Chief Risk Officer', 'enterprise risk registers, appetite statements and stress tests'],
      ['Board Secretary', 'board agendas, minutes, written resolutions and director registers'],
      ['Chief of Staff', 'leadership briefings, decision logs and action item follow-ups'],
    ],
  },
  {
    id: 'administration',
    title: 'Office & Business Administration',
    groupId: 'operations',
    roles: [
      ['Receptionist', 'visitor sign-ins, phone messages, courier logs and room bookings'],
      ['Administrative Assistant', 'letters, meeting notes, mail merges and document filing'],
      ['Office Manager', 'office supplies, desk moves, copier leases and vendor invoices'],
      ['Records Manager', 'file classification, retention schedules and disposal certificates'],
      ['Executive Coordinator', 'executive calendars, briefing binders and leadership offsites'],
      ['Payroll Administrator', 'timesheets, deductions, pay stubs and records of employment'],
      ['Scheduling Coordinator', 'shift schedules, appointment calendars and absence coverage'],
      ['Facilities Administrator', 'key registers, cleaning contracts and parking allocations'],
      ['Contract Administrator', 'signed contract files, amendments and renewal notice dates'],
      ['Travel Coordinator', 'flights, hotel bookings, itineraries, visas and travel expenses'],
    ],
  },
  {
    id: 'agriculture',
    title: 'Agriculture & Farming',
    groupId: 'field',
    roles: [
      ['Farm Manager', 'seeding and harvest calendars, field records and crop input orders'],
      ['Agronomist', 'soil test results, fertilizer rates and crop scouting notes'],
      [
        'Crop Production Specialist',
        'wheat and canola variety trials, spray records and yield maps',
      ],
      ['Livestock Manager', 'cattle herd records, feed rations, calving dates and treatments'],
      [
        'Irrigation Specialist',
        'soil-moisture readings, pivot schedules and water licence volumes',
      ],
      [
        'Agricultural Equipment Coordinator',
        'tractor service logs and combine parts lists for harvest',
      ],
      [
        'Farm Safety Coordinator',
        'pesticide handling sheets, tractor checks and bin entry permits',
      ],
      [
        'Agricultural Sales Specialist',
        'seed and fertilizer quotes, grower accounts and prepay orders',
      ],
      ['Greenhouse Manager', 'greenhouse climate setpoints, seedling trays and pest trap counts'],
      ['Farm Bookkeeper', 'grain tickets, crop insurance forms and farm income statements'],
    ],
  },
  {
    id: 'forestry',
    title: 'Forestry & Wildlife',
    groupId: 'field',
    roles: [
      ['Forester', 'timber cruise data, stand prescriptions and cutblock boundaries'],
      ['Silviculture Technician', 'seedling orders, tree planting plots and survival surveys'],
      ['Wildlife Biologist', 'radio-collar data, nest buffers and wildlife habitat assessments'],
      [
        'Forest Operations Planner',
        'logging sequences, haul road layouts and stream crossing designs',
      ],
      ['Wildfire Prevention Planner', 'wildfire fuel maps, firebreaks and prescribed burn windows'],
      ['Timber Supply Analyst', 'growth and yield curves for allowable annual cut scenarios'],
      ['Forest GIS Analyst', 'LiDAR canopy models, cutblock layers and riparian buffer maps'],
      ['Arborist', 'tree risk assessments, pruning specifications and removal permits'],
      ['Recreation Trail Planner', 'hiking trail grades, footbridge repairs and trailhead signs'],
      [
        'Conservation Officer Support',
        'hunting licence checks, patrol notes and poaching case files',
      ],
    ],
  },
  {
    id: 'fisheries',
    title: 'Fishing & Aquaculture',
    groupId: 'field',
    roles: [
      ['Fisheries Biologist', 'salmon escapement counts, otolith ages and stock assessments'],
      ['Aquaculture Manager', 'net-pen stocking plans, sea lice counts and harvest schedules'],
      ['Hatchery Coordinator', 'broodstock pairings, egg incubation charts and fry release dates'],
      ['Marine Resource Planner', 'marine-use maps, closure proposals and harvester consultations'],
      ['Seafood Quality Officer', 'histamine tests, shellfish tags and landing temperature checks'],
      [
        'Fisheries Compliance Analyst',
        'catch logbooks, quota balances and dockside monitoring reports',
      ],
      ['Aquaculture Feed Specialist', 'pellet sizes, feeding curves and feed conversion ratios'],
      [
        'Fishing Operations Planner',
        'fishing trip plans, crew lists and bait, ice and gear orders',
      ],
    ],
  },
  {
    id: 'mining',
    title: 'Mining & Quarrying',
    groupId: 'field',
    roles: [
      ['Mining Engineer', 'pit slope designs, ventilation layouts and ground-support plans'],
      ['Geologist', 'drill core logs, assay results and geological cross-sections'],
      ['Mine Planner', 'bench sequences, strip ratios and life-of-mine schedules'],
      ['Mineral Exploration Analyst', 'claim maps, soil geochemistry and drill target rankings'],
      ['Survey Technician', 'total-station readings, stockpile volumes and pit wall scans'],
      ['Mine Safety Coordinator', 'blast clearances, refuge station checks and mine rescue drills'],
      ['Metallurgist', 'grind-size tests, flotation recoveries and mill mass balances'],
      [
        'Environmental Mine Specialist',
        'tailings seepage samples, mine water permits and closure plans',
      ],
      [
        'Equipment Reliability Planner',
        'haul truck oil samples, failure histories and component changeouts',
      ],
      [
        'Mine Logistics Coordinator',
        'concentrate shipments, diesel deliveries and camp charter flights',
      ],
    ],
  },
  {
    id: 'oil-gas',
    title: 'Oil & Gas',
    groupId: 'field',
    roles: [
      ['Petroleum Engineer', 'well completion designs, pump sizing and workover programs'],
      ['Reservoir Analyst', 'decline curves, pressure transients and reserves estimates'],
      ['Drilling Coordinator', 'rig moves, mud reports, casing tallies and spud notices'],
      [
        'Pipeline Integrity Analyst',
        'inline inspection results, corrosion growth rates and dig sheets',
      ],
      [
        'Field Operations Planner',
        'operator routes, lease road access and plant turnaround scopes',
      ],
      [
        'Energy Regulatory Specialist',
        'well licence applications, flaring limits and abandonment filings',
      ],
      [
        'Production Data Analyst',
        'daily oil and gas volumes, separator tests and allocation factors',
      ],
      ['Process Safety Specialist', 'HAZOP actions, relief valve registers and barrier checks'],
    ],
  },
  {
    id: 'renewable-energy',
    title: 'Renewable Energy',
    groupId: 'field',
    roles: [
      ['Solar Project Planner', 'solar panel layouts, shading studies and inverter string sizes'],
      ['Wind Energy Analyst', 'met mast wind data, wake losses and turbine availability'],
      [
        'Hydroelectric Planning Specialist',
        'river flow records, penstock head losses and reservoir rule curves',
      ],
      ['Battery Storage Analyst', 'battery cycling data, capacity fade and peak-shaving savings'],
      [
        'Grid Integration Planner',
        'interconnection studies, curtailment forecasts and voltage checks',
      ],
      [
        'Renewable Energy Finance Analyst',
        'power purchase agreements, tax credits and levelized-cost models',
      ],
      [
        'Energy Efficiency Advisor',
        'lighting and insulation retrofits, payback figures and rebates',
      ],
      [
        'Carbon Accounting Analyst',
        'greenhouse gas inventories, emission factors and carbon offsets',
      ],
      ['Microgrid Coordinator', 'islanding tests, diesel backup hours and community load profiles'],
    ],
  },
  {
    id: 'utilities',
    title: 'Utilities & Infrastructure',
    groupId: 'field',
    roles: [
      [
        'Utility Operations Manager',
        'control-room shifts, line crew callouts and planned outage notices',
      ],
      [
        'Electrical Grid Planner',
        'feeder load forecasts, substation upgrades and line route studies',
      ],
      [
        'Water Utility Operator Support',
        'chlorine residuals, reservoir levels and hydrant flushing logs',
      ],
      ['Wastewater Process Analyst', 'sewage aeration trends, sludge age and effluent lab results'],
      ['Gas Utility Scheduler', 'daily gas nominations, line-pack balances and leak survey routes'],
      ['Metering Analyst', 'smart meter reads, stopped meters and estimated-bill corrections'],
      [
        'Utility Customer Coordinator',
        'high-bill inquiries, move-in requests and payment arrangements',
      ],
      [
        'Asset Reliability Engineer',
        'transformer condition scores, failure modes and renewal priorities',
      ],
      [
        'Emergency Utility Planner',
        'power restoration priorities and mutual-aid lists for ice storms',
      ],
    ],
  },
];
