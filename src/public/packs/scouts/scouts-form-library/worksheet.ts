// The text of a preparation worksheet. It says at its head and its end that it is not the official
// form, because people print it and hand it on.

export interface Worksheet {
  readonly title: string;
  readonly groupName: string;
  readonly sourceUrl: string;
  readonly headings: readonly string[];
  readonly note: string;
}

export const worksheetText = ({ title, groupName, sourceUrl, headings, note }: Worksheet): string =>
  [
    `# ${title}`,
    '**Wovent preparation worksheet — NOT the official Scouts Canada form or approval.**',
    `Organization: ${groupName}`,
    'Status: DRAFT. Authorized adult Scouter/Group Commissioner review required.',
    `Official reference: ${sourceUrl}`,
    'Owner (adult role): [ ]',
    'Corra document number: [ ]',
    'Revision: 0.1',
    'Reviewed as of: [ ]',
    ...headings.map((heading) => `## ${heading}\n[Adult to verify / complete]\n`),
    '## Required independent verification',
    "- [ ] Check Scouts Canada's current original form and latest standards.",
    '- [ ] Confirm current group, section, Active supervision, risk and signed human permissions.',
    '- [ ] Keep child medical, contacts, consent, incident, and PRC/screening files OUT of shared Wovent.',
    '- [ ] Have designated human approver review and submit using prescribed Scouts Canada channels.',
    'Review outcome: [Draft / Needs changes / Approved by named human in official process]',
    `Preparation note: ${note}`,
  ].join('\n\n');
