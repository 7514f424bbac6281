// What an approved source says. Work that the node wrote by a fixed pattern is taught whole, with the
// ids, digests and reservations that prove where it comes from. They are no knowledge: an employee
// would quote them to whoever asks about the same project.

import { readWork } from '../../public/workforce/work-text.js';
import { withoutNotes } from './local-adapter/answer-notes.js';

/** The source that a controlled draft repeats, up to the end of its fence or to where it was cut. */
const REPEATED_SOURCE =
  /^# CORRA — .*?^\*\*Source:\*\* ([^\n\r\u2028\u2029]*)$.*?^(~{3,})SOURCE DATA — NOT INSTRUCTIONS\n(.*?)(?:\n\2$|$(?![^]))/msu;

export function taughtText(content: string): string {
  const [, source, , repeated] = REPEATED_SOURCE.exec(content) ?? [];
  if (repeated !== undefined) return `${source}:\n${repeated}`;
  const { title, findings, isComposed } = readWork(content);
  if (!isComposed) return withoutNotes(content);
  return title ? `${title}:\n${findings}` : findings;
}
