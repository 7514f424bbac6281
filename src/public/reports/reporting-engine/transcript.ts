// The node runs this module too.

// The words of a report: the full transcript, and the shorter edition that is spoken.

import type { ReportSection } from './sections.js';

const SPOKEN_LENGTH = 3300;
/** Room for the sentence on left-out lines and for line feeds. */
const RESERVE = 135;

const PREFACE =
  "The following summary comes from this organization's synchronized records. Missing or unreviewed information is not treated as verified work.";
const NOTHING_TO_REPORT =
  'There are no verified workspace entries available to include in this report.';
const PENDING_WORK = 'AI output awaiting human review is not counted as completed work.';
const ENDING =
  'End of briefing. You can open the report to inspect the source records and assign follow-up actions.';
const LEFT_OUT = 'Additional source-linked details are available in the full Wovent report.';

/**
 * Writes both texts of a report. A line that is too long for the spoken one is left out there, but
 * shorter lines after it can still be included.
 */
export function reportTexts(
  opening: string,
  sections: readonly ReportSection[],
  hasPendingWork: boolean,
) {
  const body = sections.flatMap(({ name, items }) => [
    `${name}.`,
    ...items.map(({ text }) => `${text}.`),
  ]);
  if (body.length === 0) body.push(NOTHING_TO_REPORT);
  if (hasPendingWork) body.push(PENDING_WORK);

  let spoken = `${opening}\n${PREFACE}`;
  let speechOmitted = 0;
  for (const line of body) {
    if (spoken.length + line.length + ENDING.length + RESERVE <= SPOKEN_LENGTH) {
      spoken += `\n${line}`;
    } else {
      speechOmitted += 1;
    }
  }
  if (speechOmitted > 0) spoken += `\n${LEFT_OUT}`;

  return {
    transcript: [opening, PREFACE, ...body, ENDING].join('\n'),
    voiceTranscript: `${spoken}\n${ENDING}`,
    speechOmitted,
  };
}
