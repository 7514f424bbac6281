// The node runs this module too.

import type { IndustrySpec } from './industry-spec.js';

export const PUBLIC_AND_CARE_INDUSTRIES: readonly IndustrySpec[] = [
  {
    id: 'public-government',
    title: 'Government & Public Administration',
    groupId: 'public',
    roles: [
      [
        'Municipal Administrator',
        'town council agendas, staff reports and municipal service reviews',
      ],
      ['Public Policy Analyst', 'policy options, impact estimates and ministerial briefing notes'],
      ['Legislative Researcher', 'bill summaries, statute comparisons and committee transcripts'],
      ['Government Program Manager', 'funding submissions, logic models and outcome indicators'],
      [
        'Permitting Officer Support',
        'permit intake checks, agency referrals and approval conditions',
      ],
      [
        'Public Records Coordinator',
        'freedom-of-information requests, redactions and release letters',
      ],
      ['Grants Officer', 'funding calls, applicant scoring and contribution agreements'],
      [
        'Economic Development Officer',
        'investor profiles, vacant land lists and local employer visits',
      ],
      [
        'Community Engagement Advisor',
        'public consultation plans, town-hall notes and feedback themes',
      ],
      [
        'Indigenous Relations Coordinator',
        'consultation logs, territorial protocols and agreement milestones',
      ],
      [
        'Election Administration Support',
        'voter lists, polling station kits and ballot account forms',
      ],
      [
        'Bylaw Services Coordinator',
        'noise, parking and unsightly yard complaints and bylaw notices',
      ],
    ],
  },
  {
    id: 'education',
    title: 'Education & Training',
    groupId: 'learning',
    roles: [
      ['School Principal Support', 'school timetables, assembly notices and improvement plans'],
      ['Teacher Assistant', 'lesson materials, reading-group notes and marking keys'],
      ['Curriculum Designer', 'grade-level outcomes, unit plans and scope-and-sequence charts'],
      ['Instructional Designer', 'e-learning storyboards, quiz banks and course module scripts'],
      ['Education Administrator', 'enrolment counts, term calendars and accreditation binders'],
      [
        'Student Services Coordinator',
        'bursary forms, counselling referrals and accommodation letters',
      ],
      ['Academic Librarian', 'reading lists, journal database searches and citation guides'],
      ['Exam Coordinator', 'exam timetables, invigilator rosters and sealed paper counts'],
      [
        'Early Childhood Educator Support',
        'daycare play activities, nap logs and daily notes to parents',
      ],
      [
        'University Research Administrator',
        'sponsor agreements, research accounts and award deadlines',
      ],
      ['Training Manager', 'course calendars, trainer bookings and certificate renewals'],
      [
        'Special Education Support Planner',
        'individual education plans, sensory supports and case conferences',
      ],
    ],
  },
  {
    id: 'healthcare',
    title: 'Healthcare & Medical Services',
    groupId: 'care',
    roles: [
      ['Physician Clinical Support', 'referral letters, visit summaries and guideline references'],
      ['Registered Nurse Support', 'nursing care plans, wound charts and shift handover notes'],
      ['Pharmacist Support', 'drug interaction references, refill queues and medication leaflets'],
      ['Medical Receptionist', 'patient appointment books, intake forms and health card checks'],
      [
        'Medical Records Specialist',
        'chart requests, diagnosis codes and release-of-information logs',
      ],
      ['Healthcare Administrator', 'clinic budgets, wait times and hospital accreditation binders'],
      [
        'Medical Laboratory Support',
        'blood specimen labels, reference ranges and analyzer controls',
      ],
      [
        'Diagnostic Imaging Support',
        'MRI and X-ray bookings, prep instructions and scan transfers',
      ],
      ['Physiotherapy Support', 'home exercise sheets, range-of-motion scores and session notes'],
      [
        'Mental Health Services Coordinator',
        'therapy waitlists, peer support groups and crisis resource lists',
      ],
      ['Public Health Analyst', 'outbreak line lists, immunization coverage and disease bulletins'],
      [
        'Dentist Practice Support',
        'dental treatment estimates, recalls and predetermination forms',
      ],
      ['Dental Hygienist Support', 'periodontal charts, sterilizer logs and brushing instructions'],
      ['Dietitian Support', 'patient meal plans, nutrient breakdowns and food diaries'],
      [
        'Clinical Research Coordinator',
        'trial consent forms, visit windows and adverse-event reports',
      ],
      ['Patient Advocate', 'patient rights guides, care complaints and questions for doctors'],
    ],
  },
  {
    id: 'social-care',
    title: 'Social Services & Community Care',
    groupId: 'care',
    roles: [
      [
        'Social Worker Support',
        'psychosocial histories, home-visit notes and benefit applications',
      ],
      ['Case Manager', 'intake assessments, service plans and client goal reviews'],
      [
        'Disability Services Coordinator',
        'assistive device requests, support hours and respite funding',
      ],
      [
        'Senior Care Coordinator',
        'home-care visits for seniors, fall-risk checks and family updates',
      ],
      [
        'Child and Family Services Support',
        'supervised visit calendars, foster placements and kinship files',
      ],
      ['Housing Support Coordinator', 'shelter referrals, rent supplements and tenancy paperwork'],
      [
        'Community Outreach Worker',
        'street outreach rounds, harm-reduction kits and drop-in contacts',
      ],
      [
        'Crisis Support Coordinator',
        'distress line rosters, de-escalation guides and next-day callbacks',
      ],
      [
        'Rehabilitation Support Planner',
        'therapy schedules, mobility goals and return-to-work plans',
      ],
      [
        'Volunteer Care Coordinator',
        'friendly-visitor matches, meal deliveries and rides to clinics',
      ],
    ],
  },
  {
    id: 'public-safety',
    title: 'Emergency Services & Public Safety',
    groupId: 'public',
    roles: [
      [
        'Emergency Management Planner',
        'evacuation plans and tabletop exercises for floods and wildfires',
      ],
      [
        'Fire Service Administration Support',
        'hydrant maps, fire hall duty sheets and building pre-plans',
      ],
      [
        'Search and Rescue Coordinator Support',
        'search area maps, callout lists and lost-person profiles',
      ],
      [
        'Emergency Dispatch Support',
        '911 call scripts, unit status boards and address corrections',
      ],
      [
        'Paramedic Administration Support',
        'ambulance stock checks, run sheets and recertification dates',
      ],
      [
        'Police Administration Support',
        'occurrence files, exhibit registers and disclosure packages',
      ],
      [
        'Incident Documentation Officer',
        'incident action plans, radio logs and event chronologies',
      ],
      [
        'Disaster Recovery Planner',
        'damage assessments, rebuilding priorities and relief funding files',
      ],
      [
        'Emergency Communications Specialist',
        'evacuation alert wording, siren tests and radio channel plans',
      ],
      [
        'Public Safety Training Coordinator',
        'live-burn bookings, drill scenarios and responder certificates',
      ],
      [
        'Occupational Health and Safety Specialist',
        'dust and noise sampling, ergonomic reviews and WHMIS records',
      ],
    ],
  },
];
