// A small model may repeat the end of its prompt instead of, or beside, what it was to write.

import { asksForText } from './text-orders.js';

const linesOf = (text: string): string[] => text.split('\n').map((line) => line.trim());

/**
 * The text without the prompt's own words. Of a task with several lines, only the order with which it
 * begins is taken out: the others may be what the text has to say, such as the date and the place.
 */
export function withoutEcho(
  text: string,
  { ending, shownTask }: { readonly ending: string; readonly shownTask: string },
): string {
  const [order = '', ...facts] = linesOf(shownTask);
  const given = new Set(facts.length > 0 && !asksForText(order) ? [order, ...facts] : facts);
  const orders = new Set(linesOf(ending).filter((line) => !given.has(line)));
  const withoutOrders = (part: string): string =>
    part
      .split('\n')
      .filter((line) => line.trim() === '' || !orders.has(line.trim()))
      .join('\n');
  // After the whole task it begins again and writes the same once more, or less. A record's task can be
  // empty, and then this is the whole ending.
  const repeated = ending.slice(0, ending.lastIndexOf(shownTask) + shownTask.length);
  const parts = text.split(repeated).map(withoutOrders);
  return parts.reduce((longest, part) => (part.length > longest.length ? part : longest));
}
