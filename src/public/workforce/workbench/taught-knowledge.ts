// Approving an answer teaches it to VESK, as knowledge of its own. That would outlast the lesson behind
// the answer, so whoever takes a lesson back is shown what VESK was taught from it.

import { sha256Of } from '../../common/sha256.js';
import { bothEnds, cutText, textOf } from '../../common/text.js';
import { historyOf, type OperationLog } from '../../log/core.js';
import { localTime } from '../../ui/device-time.js';
import { html, type Markup } from '../../ui/markup.js';
import { LONGEST_LESSON_TEXT } from '../read-text.js';
import { citedBy } from './cited-sources.js';
import { isInForce, type Records } from './roster.js';

const LONGEST_EXCERPT = 160;

/**
 * By what answers name the sources that they rest on: the id, or only the digest of the text that was
 * read. A source may have been reworded since, so its earlier texts count too.
 */
export async function namesOfSources(
  ops: OperationLog,
  sources: Records,
): Promise<ReadonlyMap<string, readonly string[]>> {
  const history = historyOf(ops);
  const named = sources.map(async ({ type, id }) => {
    const longest = type === 'ai-training' ? LONGEST_LESSON_TEXT : Number.POSITIVE_INFINITY;
    const texts = new Set(history(type, id).map(({ patch }) => textOf(patch?.content)));
    texts.delete('');
    const read = Array.from(texts, (text) => sha256Of(cutText(text, longest)));
    return [id, [id, ...(await Promise.all(read))]] as const;
  });
  return new Map(await Promise.all(named));
}

/** The same for approved knowledge, which is read whole and has its digest already. */
export const namesOfKnowledge = (knowledge: Records): readonly string[] =>
  knowledge.flatMap(({ id, values }) => [id, textOf(values.sourceSha256)]);

/**
 * The knowledge in force that was taught from answers which rest on these sources, or on knowledge that
 * came of them in the same way.
 */
export function taughtFrom(knowledge: Records, sources: Iterable<string>): Records {
  const names = new Set<unknown>(sources);
  names.delete('');
  const found = new Set<Records[number]>();
  const candidates = knowledge
    .filter((each) => isInForce(each) && !names.has(each.id))
    .map((each) => ({ each, cited: citedBy(each.values.sourceHashes) }));
  for (let before = -1; before < found.size; ) {
    before = found.size;
    for (const { each, cited } of candidates) {
      if (found.has(each) || !cited.some((name) => names.has(name))) continue;
      found.add(each);
      for (const name of namesOfKnowledge([each])) if (name) names.add(name);
    }
  }
  return [...found];
}

/**
 * Boxes for sources that are rejected along with a decision, if they stay ticked. A price of this year and one of last
 * year often have the same title and the same beginning.
 */
export const sourceBoxes = (name: string, sources: Records, isTicked: boolean): Markup =>
  html`<div class="rows">${sources.map(({ id, values }) => {
    const taughtAt = localTime(textOf(values.submittedAt ?? values.approvedAt));
    return html`<label class="row" data-key="${id}">
      <input type="checkbox" name="${name}" value="${id}" ${isTicked && html`checked`} />
      <span>
        <b>${textOf(values.title)}</b>
        <small class="muted">${taughtAt && `${taughtAt} · `}${bothEnds(textOf(values.content), LONGEST_EXCERPT)}</small>
      </span>
    </label>`;
  })}</div>`;

/** Of these sources, those whose box is ticked. */
export function tickedOf(place: Element, name: string, sources: Records): Records {
  const boxes = place.querySelectorAll<HTMLInputElement>(`input[name="${name}"]:checked`);
  const ids = new Set(Array.from(boxes, ({ value }) => value));
  return sources.filter(({ id }) => ids.has(id));
}
