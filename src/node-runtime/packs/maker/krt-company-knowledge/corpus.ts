// The corpus file: one JSON object on each line, written by a program outside Wovent.

import { createReadStream } from 'node:fs';
import { type Infer, is } from '../../../../public/common/shapes.js';
import { compareTexts, parseJson } from '../../../../public/common/text.js';
import { sha256Hex } from '../../../common/digests.js';
import { scorerFor } from './scoring.js';

const LONGEST_LINE = 13_000;
const MOST_LINES = 175_000;
const RANKED_ENTRIES = 12;
/** A CR at the very end waits for the next chunk, which may begin with its LF. */
const LINE_END = /\r\n|\n|\r(?!$)/;

const Passage = is.object({ title: is.text(), content: is.text({ max: 3000 }) });

const entryOf = (organizationId: string) =>
  is.object({
    schema: is.oneOf('wovent.krt.owner-reference.v1'),
    organizationId: is.oneOf(organizationId),
    scope: is.oneOf('Wovent:Stavenor:VESK-only'),
    reviewState: is.oneOf('owner-authorized-reference'),
    documentStatus: is.oneOf('source-reference-not-legally-verified'),
    title: is.text(),
    content: is.text(),
    source: is.text(),
    sourceSha256: is.digest,
    contentSha256: is.digest,
    modifiedUtc: is.anything,
  });

export type CorpusEntry = Infer<ReturnType<typeof entryOf>>;

/**
 * The lines of each chunk. An overlong line is shortened while it is read, but stays long enough to
 * be recognized as overlong.
 */
async function* linesOf(path: string): AsyncIterable<readonly string[]> {
  let rest = '';
  let isStart = true;
  for await (const chunk of createReadStream(path, { encoding: 'utf8' })) {
    // Windows programs begin a file with a mark, which would make the first entry invalid.
    const text = rest + (isStart ? String(chunk).replace(/^\uFEFF/, '') : chunk);
    isStart = false;
    const lines = text.split(text.includes('\r') ? LINE_END : '\n');
    rest = (lines.pop() ?? '').slice(-(LONGEST_LINE + 2));
    yield lines;
  }
  if (rest) yield [rest.replace(/\r$/, '')];
}

/**
 * The valid entries that answer a question best, one of each source file, the best first. Of equals the
 * earlier line wins.
 */
export async function rankCorpus(
  path: string,
  organizationId: string,
  question: string,
): Promise<readonly CorpusEntry[]> {
  const scoreOf = scorerFor(question);
  const Entry = entryOf(organizationId);
  const ranking: { readonly entry: CorpusEntry; readonly score: number }[] = [];

  function consider(line: string): void {
    // A failed parse is slow, and some writers put an empty line after every entry.
    const entry = line === '' || line.length > LONGEST_LINE ? null : parseJson(line);
    if (!Passage(entry)) return;
    const score = scoreOf(entry);
    if (score === 0) return;
    const place =
      ranking.findLastIndex(
        (other) => (other.score - score || compareTexts(entry.title, other.entry.title)) >= 0,
      ) + 1;
    // The digest is the costly check, so it comes last: few lines ever get this far.
    if (place >= RANKED_ENTRIES || !Entry(entry)) return;
    if (entry.contentSha256 !== sha256Hex(entry.content)) return;
    // A long file with the asked words in its title would otherwise take every place.
    const known = ranking.findIndex((other) => other.entry.sourceSha256 === entry.sourceSha256);
    if (known !== -1 && known < place) return;
    if (known !== -1) ranking.splice(known, 1);
    ranking.splice(place, 0, { entry, score });
    ranking.splice(RANKED_ENTRIES);
  }

  let count = 0;
  for await (const lines of linesOf(path)) {
    count += lines.length;
    if (count > MOST_LINES)
      throw new Error('KRT corporate reference index exceeded approved bound');
    lines.forEach(consider);
  }
  return ranking.map(({ entry }) => entry);
}
