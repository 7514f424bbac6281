// Decides which node of the new markup is the next version of which node of the former markup.

const RECORD_MARKS = '[data-key], [data-id], [id]';

/**
 * What an element must have in common with its next version. It includes the keys that name a
 * record, so the element of one record is never reused for another.
 */
export function identityOf(node: Node): string {
  if (!(node instanceof Element)) return node.nodeName;
  const marks = ['data-key', 'data-id', 'id', 'name'];
  if (node.localName === 'input') marks.push('type');
  if (node.matches('option, [type="checkbox"], [type="radio"]')) marks.push('value');
  const isKept = node.hasAttribute('data-keep');
  return JSON.stringify([node.nodeName, isKept, ...marks.map((name) => node.getAttribute(name))]);
}

function firstMarkIn(element: Element): string {
  const marked = element.querySelector(RECORD_MARKS) ?? element.querySelector('[name]');
  return marked ? identityOf(marked) : '';
}

const attributesOf = ({ attributes }: Element): string =>
  Array.from(attributes, ({ name, value }) => `${name}=${value}`).join(' ');

/** What a button does, which stays the same when it changes its look. */
function actionOf(element: Element): string | null {
  if (!(element instanceof HTMLButtonElement)) return null;
  const marks = Object.entries(element.dataset).filter(([name]) => name !== 'icon');
  return marks.length > 0 ? JSON.stringify([marks, element.value]) : null;
}

/**
 * How siblings of one identity are told apart, the best evidence first; null is no evidence. Without
 * it, a notice that appears above a form would take over the form's element and empty it.
 */
const LIKENESSES: readonly ((element: Element) => string | null)[] = [
  (element) => attributesOf(element) + firstMarkIn(element),
  (element) => firstMarkIn(element) || null,
  actionOf,
  (element) => element.getAttribute('class'),
  () => '',
];

function groupBy(nodes: Iterable<Node>, nameOf: (node: Node) => string | null) {
  const groups = new Map<string, Node[]>();
  for (const node of nodes) {
    const name = nameOf(node);
    if (name === null) continue;
    const group = groups.get(name);
    if (group) group.push(node);
    else groups.set(name, [node]);
  }
  return groups;
}

/** For each of the next nodes that has one, its earlier version. */
export function pairUp(before: readonly Node[], next: readonly Node[]): ReadonlyMap<Node, Node> {
  const pairs = new Map<Node, Node>();
  const earlier = groupBy(before, identityOf);
  for (const [identity, nodes] of groupBy(next, identityOf)) {
    const free = new Set(earlier.get(identity));
    for (const likeness of LIKENESSES) {
      const nameOf = (node: Node) => (node instanceof Element ? likeness(node) : '');
      const unpaired = nodes.filter((node) => !pairs.has(node));
      if (free.size === 0 || unpaired.length === 0) break;
      const candidates = groupBy(free, nameOf);
      for (const [name, alike] of groupBy(unpaired, nameOf)) {
        alike.forEach((node, index) => {
          const match = candidates.get(name)?.[index];
          if (!match) return;
          pairs.set(node, match);
          free.delete(match);
        });
      }
    }
  }
  return pairs;
}
