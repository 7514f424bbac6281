// The node runs this module too.

import type { IndustrySpec } from './industry-spec.js';

export const BUILDING_AND_TRADE_INDUSTRIES: readonly IndustrySpec[] = [
  {
    id: 'construction',
    title: 'Construction & Development',
    groupId: 'architecture',
    roles: [
      [
        'Construction Project Manager',
        'change orders, progress draws and subcontractor meeting minutes',
      ],
      ['Site Superintendent', 'daily site diaries and look-ahead schedules for subtrades'],
      ['Quantity Surveyor', 'bills of quantities, interim valuations and final accounts'],
      ['Estimator', 'drawing takeoffs, subtrade quotes and tender summaries'],
      [
        'Building Inspector Support',
        'building code deficiency lists and occupancy inspection files',
      ],
      ['Construction Scheduler', 'critical-path schedules, progress updates and delay analyses'],
      ['Survey Coordinator', 'control points, layout stakes and as-built elevations'],
      [
        'Building Information Modeler',
        'BIM models, clash detection reports and component families',
      ],
      ['Permit Coordinator', 'building permit applications, drawing sets and reviewer replies'],
      [
        'Concrete Quality Technician',
        'slump and air tests, cylinder breaks and concrete pour records',
      ],
      [
        'Health and Safety Officer',
        'toolbox talks, fall-protection plans and scaffold inspections',
      ],
      ['Renovation Planner', 'kitchen and bathroom layouts, finish choices and demolition scopes'],
    ],
  },
  {
    id: 'skilled-trades',
    title: 'Skilled Trades & Maintenance',
    groupId: 'field',
    roles: [
      ['Electrician Support', 'electrical panel schedules, circuit labels and conduit takeoffs'],
      ['Plumber Support', 'pipe sizing, fixture counts and backflow test reports'],
      [
        'HVAC Technician Support',
        'furnace service histories, heat-loss worksheets and filter sizes',
      ],
      ['Carpenter', 'lumber cut lists, stair layouts and trim orders'],
      ['Welder Support', 'welding procedures, weld maps and filler metal lots'],
      [
        'Heavy Equipment Mechanic',
        'excavator fault codes, hydraulic hose lists and undercarriage wear',
      ],
      ['Industrial Millwright', 'shaft alignment readings, bearing changes and gearbox rebuilds'],
      ['Roofer', 'roof measurements, shingle counts and flashing details'],
      [
        'Painter and Coatings Specialist',
        'paint colour schedules, surface prep and film-thickness logs',
      ],
      ['Masonry Specialist', 'brick and block counts, mortar mixes and chimney repointing quotes'],
      [
        'Refrigeration Technician Support',
        'refrigerant weigh-in logs and leak checks for walk-in coolers',
      ],
      [
        'Building Maintenance Technician',
        'boiler rounds, filter changes and repairs to taps and lights',
      ],
      ['Locksmith Support', 'master-key charts, rekeying jobs and lockset specifications'],
      [
        'Appliance Repair Technician',
        'washer and fridge error codes, part numbers and repair quotes',
      ],
    ],
  },
  {
    id: 'manufacturing',
    title: 'Manufacturing & Industrial Production',
    groupId: 'production',
    roles: [
      ['Plant Manager', 'factory output, scrap and overtime reports and capital requests'],
      ['Production Supervisor', 'shift handovers, line staffing and downtime reasons'],
      ['Manufacturing Engineer', 'process flow charts, fixture drawings and cycle-time studies'],
      ['Quality Control Inspector', 'caliper readings, first-article checks and reject tags'],
      ['Quality Assurance Manager', 'ISO 9001 procedures, internal audits and corrective actions'],
      ['Industrial Designer', 'product form sketches, foam mock-ups and finish samples'],
      ['Materials Planner', 'MRP runs, reorder points and raw material shortage lists'],
      ['Production Scheduler', 'machine loading, die changeovers and work order due dates'],
      ['Maintenance Planner', 'preventive maintenance routes, spare parts kits and shutdown plans'],
      ['Lean Improvement Specialist', 'value-stream maps, kaizen events and 5S audit scores'],
      [
        'Assembly Line Coordinator',
        'station instructions, torque settings and line balance charts',
      ],
      [
        'Industrial Safety Coordinator',
        'lockout procedures, machine guarding audits and injury logs',
      ],
    ],
  },
  {
    id: 'food-production',
    title: 'Food & Beverage Production',
    groupId: 'production',
    roles: [
      ['Food Production Manager', 'batch sheets, line yields and allergen changeover runs'],
      ['Food Safety Manager', 'HACCP plans, mock recalls and sanitation verification records'],
      ['Food Scientist', 'shelf-life studies, water-activity data and emulsion trials'],
      ['Packaging Technologist', 'film and carton specifications, seal strength and drop tests'],
      [
        'Beverage Production Coordinator',
        'brewing and blending sheets, tank bookings and bottling runs',
      ],
      ['Quality Laboratory Technician', 'plate counts, swab results and certificates of analysis'],
      ['Cold Chain Manager', 'cold-store alarms, reefer temperature charts and dock dwell times'],
      [
        'Food Product Development Specialist',
        'prototype recipes, tasting panel scores and portion costs',
      ],
      [
        'Ingredient Sourcing Coordinator',
        'flour, sugar and spice quotes with supplier allergen letters',
      ],
    ],
  },
  {
    id: 'wholesale',
    title: 'Wholesale & Distribution',
    groupId: 'sales',
    roles: [
      ['Wholesale Account Manager', 'dealer accounts, volume rebates and pre-season bookings'],
      ['Buyer', 'purchase orders, supplier quotes and late delivery follow-ups'],
      ['Inventory Controller', 'cycle counts, stock adjustments and dead-stock lists'],
      ['Distribution Analyst', 'branch fill rates, lane costs and drop-size patterns'],
      [
        'Product Category Manager',
        'category margins, assortment reviews and product line proposals',
      ],
      [
        'Supplier Relations Manager',
        'vendor scorecards, trading terms and short-shipment disputes',
      ],
      [
        'Trade Compliance Coordinator',
        'tariff codes, certificates of origin and sanctions screening logs',
      ],
      ['Wholesale Pricing Analyst', 'trade price lists, volume discount tiers and margin reviews'],
      ['Order Fulfilment Coordinator', 'pick tickets, backorders and proof-of-delivery copies'],
    ],
  },
  {
    id: 'retail',
    title: 'Retail & E-commerce',
    groupId: 'sales',
    roles: [
      ['Retail Store Manager', 'daily store sales, till variances and lock-up checklists'],
      ['Store Associate Support', 'shelf labels, stock lookups and restocking lists'],
      ['Retail Buyer', 'seasonal assortments, open-to-buy budgets and vendor line sheets'],
      ['Merchandiser', 'planograms, markdowns and sell-through figures by style'],
      ['E-commerce Manager', 'online shop pages, checkout funnel data and abandoned-cart emails'],
      [
        'Online Marketplace Specialist',
        'marketplace listings, seller ratings and search keyword bids',
      ],
      [
        'Retail Customer Service Agent',
        'refund and exchange replies, order lookups and gift card balances',
      ],
      [
        'Point of Sale Administrator',
        'till setups, barcode files, sales tax codes and end-of-day closes',
      ],
      ['Loss Prevention Analyst', 'shrink figures, refund exceptions and shoplifting case notes'],
      [
        'Retail Inventory Planner',
        'weeks-of-supply targets, replenishment orders and store transfers',
      ],
      ['Visual Merchandiser', 'shop window displays, mannequin outfits and holiday floor sets'],
    ],
  },
  {
    id: 'transportation',
    title: 'Transportation & Passenger Services',
    groupId: 'transport',
    roles: [
      ['Transportation Manager', 'operating licences, passenger service budgets and depot targets'],
      ['Fleet Manager', 'vehicle replacement plans, fuel cards and licence plate renewals'],
      ['Route Planner', 'stop sequences, drive times and low-bridge restrictions'],
      ['Dispatcher', 'driver assignments, radio call logs and delay updates'],
      [
        'Transit Service Planner',
        'bus timetable drafts, ridership counts and stop spacing studies',
      ],
      ['Rail Operations Coordinator', 'train consists, crew rest hours and track work windows'],
      [
        'Aviation Operations Coordinator',
        'charter flight slots, crew duty hours and ground handling orders',
      ],
      ['Commercial Driver Support', 'hours-of-service logs and pre-trip checks for truck drivers'],
      [
        'Transport Safety Officer',
        'collision reviews, fatigue reports and dangerous goods documents',
      ],
      [
        'Vehicle Maintenance Scheduler',
        'oil changes, brake jobs and shop appointments for vans and trucks',
      ],
      [
        'Accessibility Transport Coordinator',
        'wheelchair van trips, rider eligibility and door-to-door pickups',
      ],
    ],
  },
  {
    id: 'logistics',
    title: 'Logistics, Warehousing & Supply Chains',
    groupId: 'transport',
    roles: [
      ['Logistics Manager', 'freight spend, carrier tenders and on-time shipping results'],
      ['Warehouse Manager', 'racking layouts, dock door slots and forklift operator rosters'],
      ['Supply Chain Analyst', 'demand forecasts, supplier lead times and safety stock levels'],
      ['Freight Forwarder Support', 'container bookings, bills of lading and ocean freight quotes'],
      ['Customs Broker Support', 'import entries, HS classifications and duty calculations'],
      [
        'Procurement Logistics Coordinator',
        'inbound purchase orders, supplier pickups and expediting notes',
      ],
      ['Inventory Auditor', 'blind counts, bin accuracy findings and variance explanations'],
      [
        'Delivery Operations Coordinator',
        'parcel manifests, van loads and failed delivery follow-ups',
      ],
      [
        'Cold Chain Logistics Analyst',
        'temperature logger traces and excursion reports for vaccine lanes',
      ],
      ['Export Documentation Officer', 'commercial invoices, packing lists and letters of credit'],
    ],
  },
];
