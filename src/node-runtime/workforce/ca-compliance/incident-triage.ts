/** What is known of an incident; null where nobody has found out yet. */
interface Incident {
  readonly personalInformationInvolved?: boolean | null;
  readonly realRiskOfSignificantHarm?: boolean | null;
}

const KEEP_RECORD = 'Contain the incident and keep a record of it.';

const NEXT_STEPS = {
  'no-personal-information': [KEEP_RECORD],
  'assessment-required': [
    KEEP_RECORD,
    'Have the privacy officer assess whether it creates a real risk of significant harm.',
  ],
  'record-only': [KEEP_RECORD, 'Record why it creates no real risk of significant harm.'],
  'report-and-notify': [
    KEEP_RECORD,
    'Have the privacy officer report it to the competent privacy commissioner as soon as feasible.',
    'Have the privacy officer notify the people concerned.',
  ],
} as const;

function levelOf(incident: Incident): keyof typeof NEXT_STEPS {
  if (incident.personalInformationInvolved === false) return 'no-personal-information';
  if (incident.realRiskOfSignificantHarm === true) return 'report-and-notify';
  return incident.realRiskOfSignificantHarm === false ? 'record-only' : 'assessment-required';
}

/** What people should do next about a privacy incident. It reports nothing to anybody. */
export function privacyIncidentTriage(incident: Incident = {}) {
  const level = levelOf(incident);
  return {
    level,
    nextSteps: [...NEXT_STEPS[level]],
    lawIds: ['ca-pipeda-breach'],
    requiresHumanReview: true,
    externalActionAuthorized: false,
  } as const;
}
