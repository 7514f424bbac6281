// The node runs this module too.

import type { IndustrySpec } from './industry-spec.js';

export const LEISURE_AND_COMMUNITY_INDUSTRIES: readonly IndustrySpec[] = [
  {
    id: 'hospitality',
    title: 'Hotels, Resorts & Accommodation',
    groupId: 'operations',
    roles: [
      ['Hotel General Manager', 'hotel occupancy reports, guest scores and refurbishment budgets'],
      ['Front Desk Agent', 'guest check-ins, room assignments, folios and wake-up calls'],
      ['Reservations Manager', 'group room blocks, booking channels and overbooking limits'],
      ['Housekeeping Supervisor', 'room cleaning boards, linen counts and lost-and-found entries'],
      [
        'Guest Experience Manager',
        'welcome amenities, service recovery notes and guest review replies',
      ],
      ['Revenue Manager', 'nightly room rates, demand calendars and competitor price checks'],
      ['Concierge', 'dinner reservations, theatre tickets and local tips for guests'],
      ['Conference Coordinator', 'meeting room layouts, banquet orders and audiovisual lists'],
      [
        'Accommodation Maintenance Manager',
        'guest-room repair tickets, pool chemistry and boiler service dates',
      ],
      ['Vacation Rental Coordinator', 'cottage listings, door codes and cleaning turnarounds'],
    ],
  },
  {
    id: 'food-service',
    title: 'Restaurants & Food Service',
    groupId: 'operations',
    roles: [
      ['Restaurant General Manager', 'restaurant sales reports, labour costs and manager logbooks'],
      ['Chef Menu Planning Support', 'seasonal menu drafts, dish costings and allergen charts'],
      [
        'Sous Chef Operations Support',
        'prep lists, station assignments and line checks for dinner service',
      ],
      ['Kitchen Manager', 'kitchen par levels, food waste sheets and cook schedules'],
      ['Food Service Supervisor', 'cafeteria headcounts, serving portions and cashier shifts'],
      ['Server Service Support', 'daily specials, wine pairings and table section charts'],
      [
        'Restaurant Reservations Coordinator',
        'table plans, waitlists, large parties and no-show follow-ups',
      ],
      ['Catering Manager', 'catering quotes, buffet quantities and delivery run sheets'],
      [
        'Bar Operations Coordinator',
        'cocktail specs, keg orders, pour costs and liquor licence files',
      ],
      [
        'Restaurant Purchasing Officer',
        'produce, meat and dairy orders, price checks and credit notes',
      ],
      [
        'Food Safety Coordinator',
        'cooling logs, handwashing audits and replies to health inspectors',
      ],
    ],
  },
  {
    id: 'arts',
    title: 'Arts, Entertainment & Cultural Production',
    groupId: 'creative',
    roles: [
      ['Arts Director', 'season programming, artistic statements and commissioning budgets'],
      ['Event Producer', 'run-of-show scripts, venue contracts and artist riders'],
      ['Museum Curator Support', 'exhibition concepts, object labels and provenance research'],
      ['Gallery Coordinator', 'artwork consignments, hanging plans and opening-night invitations'],
      ['Theatre Stage Manager Support', 'prompt books, cue sheets and rehearsal reports'],
      ['Music Event Coordinator', 'concert running orders, stage plots and performance licences'],
      ['Film Production Coordinator', 'film call sheets, location permits and camera rentals'],
      ['Digital Content Creator', 'short videos, photo posts and captions for social media'],
      ['Animator', 'animation storyboards, character rigs and scene timing sheets'],
      ['Cultural Program Manager', 'artist residencies, workshop series and arts council reports'],
    ],
  },
  {
    id: 'sports',
    title: 'Sports, Fitness & Recreation',
    groupId: 'community',
    roles: [
      ['Sports Club Manager', 'player registrations, league fees and committee agendas'],
      ['Athletic Coach Support', 'practice plans, training drills and game film notes'],
      [
        'Fitness Program Coordinator',
        'workout plans, group class timetables and instructor coverage',
      ],
      ['Recreation Program Director', 'swimming lessons, day camps and drop-in activity guides'],
      ['Sports Event Organizer', 'tournament brackets, referee assignments and medal orders'],
      ['Equipment Manager', 'jersey sizes, skate sharpening and helmet expiry dates'],
      [
        'Athlete Services Coordinator',
        'away-game travel, physio bookings and athlete eligibility forms',
      ],
      ['Sports Facility Coordinator', 'rink and field bookings, turf care and change-room keys'],
      [
        'Outdoor Recreation Guide Support',
        'paddling and hiking route cards, packing lists and waivers',
      ],
    ],
  },
  {
    id: 'tourism',
    title: 'Tourism, Travel & Visitor Services',
    groupId: 'community',
    roles: [
      ['Tourism Manager', 'visitor statistics, bed-tax budgets and shoulder-season offers'],
      [
        'Tour Guide Content Specialist',
        'walking tour scripts, local stories and audio guide stops',
      ],
      ['Travel Advisor Support', 'vacation packages, flight options, visas and passport rules'],
      [
        'Visitor Information Coordinator',
        'tourist maps, brochure racks and answers to visitor questions',
      ],
      [
        'Destination Marketing Specialist',
        'travel campaigns, influencer visits and destination photo banks',
      ],
      ['Tour Operator Coordinator', 'coach charters, guide rosters and tour departure lists'],
      ['Heritage Trail Planner', 'historic plaque texts and self-guided routes to old landmarks'],
      ['Festival Coordinator', 'festival vendor stalls, street closures and parade line-ups'],
      [
        'Accessible Tourism Advisor',
        'step-free routes, sensory guides and barrier checks at attractions',
      ],
    ],
  },
  {
    id: 'nonprofit',
    title: 'Nonprofits, Charities & Associations',
    groupId: 'community',
    roles: [
      [
        'Nonprofit Executive Director Support',
        'funder updates, charity annual reports and board packages',
      ],
      ['Volunteer Coordinator', 'volunteer sign-ups, shift schedules and thank-you notes'],
      ['Fundraising Manager', 'donation appeals, gala targets and year-end giving campaigns'],
      ['Grant Writer', 'grant applications, impact statements and letters of inquiry'],
      ['Donor Relations Officer', 'donor thank-you letters with tax receipts and impact stories'],
      ['Program Director', 'program budgets, outcome reports and participant feedback'],
      ['Membership Coordinator', 'member lists, renewal notices and welcome packages'],
      [
        'Charity Compliance Officer',
        'T3010 charity returns, receipt audits and restricted fund balances',
      ],
      [
        'Board Governance Coordinator',
        'director terms, bylaw amendments and conflict-of-interest forms',
      ],
      [
        'Community Partnership Coordinator',
        'partner agreements, referral pathways and joint event calendars',
      ],
      [
        'Advocacy Research Analyst',
        'position papers, petition figures and fact sheets for lawmakers',
      ],
    ],
  },
  {
    id: 'scouts-youth',
    title: 'Scouts, Youth Groups & Clubs',
    groupId: 'community',
    roles: [
      [
        'Group Commissioner Support',
        'group committee agendas, section numbers and Scouter vacancies',
      ],
      [
        'Section Leader Assistant',
        'weekly meeting plans, attendance sheets and opening ceremonies',
      ],
      ['Cub Program Planner', 'Cub pack games, crafts, campfire songs and jungle-story nights'],
      ['Scout Program Planner', 'patrol meetings, knots, compass skills and hike plans'],
      ['Venturer Program Planner', 'teen-led expeditions, career nights and service projects'],
      ['Youth Safety Officer', 'safeguarding training logs, hazard follow-ups and Scouter ratios'],
      [
        'Volunteer Screening Coordinator',
        'police record check reminders, reference steps and interview dates',
      ],
      ['Outdoor Adventure Planner', 'canoe trip routes, gear lists and permission forms'],
      [
        'Badge and Achievement Coordinator',
        'badge requirements, progress charts and award night lists',
      ],
      [
        'Parent Communications Coordinator',
        'parent newsletters and emails, carpool lists and dues reminders',
      ],
      ['Camp Logistics Coordinator', 'tent groups, camp menus, grocery lists and bus bookings'],
      ['Fundraising Event Planner', 'popcorn sales, bottle drives, bake sales and raffle licences'],
    ],
  },
  {
    id: 'cultural',
    title: 'Cultural, Heritage & Indigenous Organizations',
    groupId: 'community',
    roles: [
      ['Heritage Researcher', 'building histories, title searches and statements of significance'],
      ['Archivist', 'archive finding aids, accession files and digitization queues'],
      [
        'Cultural Heritage Coordinator',
        'heritage site registers, craft traditions and conservation grants',
      ],
      [
        'Indigenous Cultural Liaison Support',
        'Elder visit protocols, ceremony requests and community permissions',
      ],
      ['Community Historian', 'oral history interviews, family photographs and local timelines'],
      [
        'Library Program Coordinator',
        'library story times, author readings and summer reading prizes',
      ],
      ['Museum Registrar', 'condition reports and loan agreements for museum objects'],
      [
        'Language Revitalization Coordinator',
        'word lists and speaker recordings for language nest lessons',
      ],
    ],
  },
];
