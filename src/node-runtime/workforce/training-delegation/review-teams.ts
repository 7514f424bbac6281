// Picks two colleagues to review an employee's lessons: near in subject, and evenly loaded.

import { fieldsOf } from '../../../public/common/fields.js';
import { compareTexts, textOf } from '../../../public/common/text.js';
import type { MaterializedRecord } from '../../../public/log/core.js';
import { isNamedVESK } from '../../../public/workforce/named-employees.js';
import { isRevoked } from '../employees.js';
import type { ReviewerPreferences } from './reviewer-preferences.js';

/** Plain substrings, so that "finance" also finds "financed". */
const DOMAINS = Object.values({
  spatial: /geospatial|spatial|terrain|forest|geology|3d|photoreal|unity|field|trail/,
  technology:
    /engineering|software|developer|devops|platform|mobile|frontend|speech|voice|cloud|data|infrastructure|system|architect|ai|model|game/,
  governance:
    /legal|governance|privacy|compliance|quality|audit|safety|security|risk|records|document|regulatory|control|testing/,
  administration:
    /administration|management|people|staff|human resources|training|volunteer|learning|executive|project|operations/,
  money: /finance|account|budget|cost|pricing|procurement|purchase|sales|fundraising|supplier/,
  creative: /marketing|campaign|design|creative|graphics|ux|social|communication|media|brand/,
  manufacturing:
    /manufacturing|production|cosmetic|formulation|soap|scents|ingredient|chemical|batch|product|stability/,
});
const CHECKING =
  /governance|quality|security|audit|documentation|compliance|training|safety|records/;
const LOAD_PENALTY = 45;

export interface Reviewer {
  readonly id: string;
  readonly name: string;
}

export interface ReviewTeam {
  readonly lead: Reviewer;
  readonly checker: Reviewer;
}

function describe({ id, values }: MaterializedRecord) {
  const profile = `${textOf(values.department)} ${textOf(values.role)}`.toLowerCase();
  return {
    id,
    name: textOf(values.name),
    department: textOf(values.department).trim().toLowerCase(),
    domains: DOMAINS.filter((words) => words.test(profile)),
    isChecker: CHECKING.test(profile),
  };
}

type Described = ReturnType<typeof describe>;

function nearness(subject: Described, reviewer: Described): number {
  if (reviewer.department && reviewer.department === subject.department) return 150;
  const shared = reviewer.domains.filter((domain) => subject.domains.includes(domain)).length;
  return shared > 0 ? 60 + Math.min(30, (shared - 1) * 10) : 0;
}

/** For one plan: every team that it hands out adds to the load of its two members. */
export function createTeamChoice(
  staff: readonly MaterializedRecord[],
  organizationName: string,
  { byOrganization, qualityLeads, complianceLeads }: ReviewerPreferences,
) {
  const present = staff.filter((employee) => !isRevoked(employee));
  const loads = { lead: new Map<string, number>(), checker: new Map<string, number>() };
  let eligible: Described[] | undefined;

  function preference({ name }: Reviewer): number {
    const place = byOrganization.get(organizationName)?.indexOf(name) ?? -1;
    return (
      (qualityLeads.has(name) ? 20 : 0) +
      (complianceLeads.has(name) ? 18 : 0) +
      (place >= 0 ? 18 - place : 0)
    );
  }

  function best(seat: keyof ReviewTeam, subject: Described, taken?: Reviewer): Reviewer {
    eligible ??= present.filter((employee) => !isNamedVESK(employee)).map(describe);
    const [first] = eligible
      .filter(({ id }) => id !== subject.id && id !== taken?.id)
      .map((reviewer) => ({
        id: reviewer.id,
        name: reviewer.name,
        score:
          nearness(subject, reviewer) +
          preference(reviewer) +
          (seat === 'checker' && reviewer.isChecker ? 25 : 0) -
          LOAD_PENALTY * (loads[seat].get(reviewer.id) ?? 0),
      }))
      .sort(
        (a, b) => b.score - a.score || compareTexts(a.name, b.name) || compareTexts(a.id, b.id),
      );
    if (!first) throw new Error('Two independent peer reviewers required');
    return first;
  }

  function pick(subject: Described): ReviewTeam {
    const lead = best('lead', subject);
    return { lead, checker: best('checker', subject, lead) };
  }

  function keep(subjectId: string, stored: unknown): ReviewTeam | undefined {
    const { leadEmployeeId, secondEmployeeId } = fieldsOf(stored);
    const [lead, checker] = [leadEmployeeId, secondEmployeeId].map((wanted) =>
      present.find(({ id }) => id === wanted && id !== subjectId),
    );
    if (!lead || !checker || lead === checker) return undefined;
    return { lead: describe(lead), checker: describe(checker) };
  }

  /** The stored team while it can still serve, else a new one. */
  return (subject: MaterializedRecord, stored: unknown): ReviewTeam => {
    const team = keep(subject.id, stored) ?? pick(describe(subject));
    for (const seat of ['lead', 'checker'] as const) {
      loads[seat].set(team[seat].id, (loads[seat].get(team[seat].id) ?? 0) + 1);
    }
    return team;
  };
}
