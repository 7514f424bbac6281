// The node runs this module too.

// Our own summaries of the association's published rules, for AI employees to quote. The rules change
// from season to season: docs/occupational-catalog.md says how to check them.

import { SOURCES } from './scouts-form-library/sources.js';

/** What stands in front of, or in place of, a model's answer to the scout group. */
export const GUARD_TEXTS = {
  notice:
    "A draft for an adult leader's review. Verify all safety, registration and activity requirements against current official Scouting guidance. ",
  heading:
    "VESK's verified summary of association policy, not a substitute for human safeguarding decisions:",
  ages: `Youth sections for the 2026–27 season: Beavers 5–7, Cubs 8–10, Scouts 11–14, Venturers 15–17 and Rovers 18–26. Confirm with the group which sections it offers locally. Source: ${SOURCES.registration}`,
  supervision: `Two Scouters must be with youth, with at least one per eight Beavers, Cubs or Scouts; only current, trained, screened and Active Scouters count. Youth-aged volunteers count only in an approved, Active Scouter role; a replacement Scouter-in-Charge must be 18 or older for Beavers, Cubs and Scouts and 21 or older for Venturers. A child without an approved volunteer role and an AI employee never count. Authorized human leaders verify ratios and controls, and VESK cannot declare an outing compliant. Source: ${SOURCES.policy}`,
  harm: `The law requires you to report suspected or disclosed harm to a youth to police or child-protection authorities; notify the association's Safe Scouting office separately. Never use VESK to investigate a child's disclosure or to store personal details in shared AI knowledge. Source: ${SOURCES.incidentHistorical}`,
  digital: `The 2026 Code of Conduct forbids one-to-one private messages, texts, calls or direct social messages between an adult and a youth, and the Two-Scouter Rule applies in digital channels too. An AI assistant cannot message youth on its own. Use only approved, monitored, adult-reviewed channels, with parental consent and privacy permissions. Source: ${SOURCES.conduct}`,
} as const;

/** The standards of the directory's scouting roles. Other roles take theirs from an occupation. */
export const SECTOR_GUIDES = [
  {
    id: 'scouts-two-adult-supervision',
    title: 'Two-Scouter Rule and section ratios',
    content:
      'Whenever Scouters are with youth there must be two of them, within sight and earshot of one another. Beavers, Cubs and Scouts need at least one Scouter for every eight youth, and some activities need more. Only trained, screened and Active Scouters count; a child without an approved volunteer role and an AI employee never do. Authorized human leaders confirm the supervision of every meeting and outing.',
    url: SOURCES.policy,
  },
  {
    id: 'scouts-code-of-conduct',
    title: 'Code of Conduct',
    content:
      "Every volunteer agrees to the Code of Conduct and is screened before working with youth. Adults keep respectful boundaries and have no one-to-one private contact with a youth, in person or through any digital channel. Suspected or disclosed harm is reported to police or child-protection authorities, and separately to the association's Safe Scouting office.",
    url: SOURCES.conduct,
  },
  {
    id: 'scouts-youth-program',
    title: 'Youth program guide',
    content:
      'The program is youth-led: youth choose, plan, do and review their adventures in small teams, supported by Scouters, and take on more of the leading as they grow. A season balances the outdoors, leadership, active living, citizenship, creative expression and values. Progress is personal and is recorded only in the approved tracking system.',
    url: SOURCES.path,
  },
  {
    id: 'scouts-program-standards',
    title: 'Program planning and quality standards',
    content:
      "Each section plans its program season by season with its youth and reviews it with them afterwards against the association's program quality standards. Every activity has a risk assessment, the required supervision and first aid, and the approvals and parental consent that its category calls for. A plan made by an AI employee is a draft until an authorized leader has approved it.",
    url: SOURCES.section,
  },
] as const;

export type SectorGuideId = (typeof SECTOR_GUIDES)[number]['id'];
