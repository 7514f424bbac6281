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
      ['Chief Operating Officer', 'operating scorecards and capacity decisions across departments'],
      ['Chief Financial Officer', 'annual budgets, cash forecasts, covenant tests and audit files'],
      [
        'Chief Technology Officer',
        'technology roadmap, architecture choices and R&D spending cases',
      ],
      [
        'Chief Information Officer',
        'IT system portfolio, licence renewals and data-centre budgets',
      ],
      ['Chief People Officer', 'succession charts, culture survey findings and headcount cases'],
      [
        'Chief Marketing Officer',
        'brand positioning and campaign budgets with market-share targets',
      ],
      ['Chief Risk Officer', 'enterprise risk register, appetite statements and stress tests'],
      ['Board Secretary', 'board agendas, minutes, written resolutions and director registers'],
      ['Chief of Staff', 'leadership briefings, decision logs and overdue action chasers'],
    ],
  },
  {
    id: 'administration',
    title: 'Office & Business Administration',
    groupId: 'operations',
    roles: [
      ['Receptionist', 'visitor sign-ins, phone messages, courier logs and room bookings'],
      ['Administrative Assistant', 'letters, meeting notes, mail merges and photocopied handouts'],
      ['Office Manager', 'stationery orders, desk moves and invoices from office suppliers'],
      ['Records Manager', 'file classification, retention schedules and disposal certificates'],
      ['Executive Coordinator', 'executive calendars, briefing binders and leadership offsites'],
      ['Payroll Administrator', 'timesheets, deductions, pay stubs and records of employment'],
      ['Scheduling Coordinator', 'shift rosters and appointment slots with cover for absences'],
      ['Facilities Administrator', 'key registers, cleaning contracts and parking allocations'],
      ['Contract Administrator', 'signed contract files, amendments and notice dates for renewals'],
      ['Travel Coordinator', 'flight and hotel bookings, itinerary sheets, visas and expenses'],
    ],
  },
  {
    id: 'agriculture',
    title: 'Agriculture & Farming',
    groupId: 'field',
    roles: [
      ['Farm Manager', 'seeding and harvest calendars with input orders by field'],
      ['Agronomist', 'soil test results, fertilizer rates and crop scouting notes'],
      [
        'Crop Production Specialist',
        'wheat and canola variety trials, spray records and yield maps',
      ],
      ['Livestock Manager', 'cattle herd registers, feed rations, calving and treatment dates'],
      ['Irrigation Specialist', 'soil-moisture readings, pivot timings and water licence volumes'],
      [
        'Agricultural Equipment Coordinator',
        'tractor service logs and combine parts lists for harvest',
      ],
      [
        'Farm Safety Coordinator',
        'pesticide handling sheets with tractor and grain bin entry rules',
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
      ['Silviculture Technician', 'seedling orders and survival plots for tree planting blocks'],
      ['Wildlife Biologist', 'radio-collar data, nest buffers and wildlife habitat assessments'],
      [
        'Forest Operations Planner',
        'logging sequences and haul road layouts with stream crossings',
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
      ['Aquaculture Manager', 'net-pen stocking, sea lice counts and harvest dates'],
      ['Hatchery Coordinator', 'broodstock pairings and egg incubation charts up to fry release'],
      ['Marine Resource Planner', 'marine-use maps and closed-area proposals with harvester input'],
      ['Seafood Quality Officer', 'histamine tests, shellfish tags and chill checks at landing'],
      [
        'Fisheries Compliance Analyst',
        'catch logbooks, quota balances and dockside monitoring slips',
      ],
      ['Aquaculture Feed Specialist', 'pellet sizes, feeding curves and feed conversion ratios'],
      ['Fishing Operations Planner', 'fishing trip sheets with bait, ice and gear orders'],
    ],
  },
  {
    id: 'mining',
    title: 'Mining & Quarrying',
    groupId: 'field',
    roles: [
      ['Mining Engineer', 'pit slope designs, ventilation layouts and ground-support plans'],
      ['Geologist', 'drill core logs and assay results for geological cross-sections'],
      ['Mine Planner', 'bench sequences and strip ratios in life-of-mine schedules'],
      ['Mineral Exploration Analyst', 'claim maps, soil geochemistry and drill target rankings'],
      ['Survey Technician', 'total-station readings, stockpile volumes and pit wall scans'],
      ['Mine Safety Coordinator', 'blast clearances, refuge station checks and mine rescue drills'],
      ['Metallurgist', 'grind-size tests, flotation recoveries and mill mass balances'],
      [
        'Environmental Mine Specialist',
        'tailings pond seepage samples and mine closure cost estimates',
      ],
      [
        'Equipment Reliability Planner',
        'haul truck oil samples, failure histories and component swaps',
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
        'inline inspection results and dig sheets for corroded pipeline',
      ],
      ['Field Operations Planner', 'pumper rounds, lease road access and plant turnaround scopes'],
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
        'river flow records, turbine head losses and spillway rules',
      ],
      [
        'Battery Storage Analyst',
        'battery charge cycles and capacity fade with peak-shaving savings',
      ],
      [
        'Grid Integration Planner',
        'interconnection studies and curtailment forecasts for solar farms',
      ],
      [
        'Renewable Energy Finance Analyst',
        'power purchase terms, tax credits and levelized-cost models',
      ],
      [
        'Energy Efficiency Advisor',
        'lighting and insulation retrofits with payback and rebate forms',
      ],
      [
        'Carbon Accounting Analyst',
        'greenhouse gas inventories, emission factors and carbon offsets',
      ],
      ['Microgrid Coordinator', 'islanding tests and diesel backup hours for remote villages'],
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
      ['Electrical Grid Planner', 'feeder load forecasts and substation upgrades'],
      [
        'Water Utility Operator Support',
        'chlorine residuals, reservoir levels and hydrant flushing logs',
      ],
      ['Wastewater Process Analyst', 'sewage aeration trends, sludge age and effluent lab results'],
      ['Gas Utility Scheduler', 'daily gas nominations, line-pack balances and leak patrol routes'],
      ['Metering Analyst', 'smart meter reads, stopped meters and estimated-bill corrections'],
      [
        'Utility Customer Coordinator',
        'high-bill answers, move-in requests and payment arrangements',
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
