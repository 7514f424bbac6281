// Brings elements up to date in place. Each drawn node remembers the node of the markup that it was
// last drawn from, and only what differs between that and the new markup is touched. So whatever the
// member or a script did to it since (typed text, ticks, an opened fold, a disabled button) stays.

import { pairUp } from './pairing.js';

/**
 * The markup that each drawn node was last drawn from. A node that isn't here was added by a
 * script.
 */
const sources = new WeakMap<Node, Node>();

function remember(node: Node, source: Node): void {
  sources.set(node, source);
  let twin = source.firstChild;
  for (let child = node.firstChild; child && twin; child = child.nextSibling) {
    remember(child, twin);
    twin = twin.nextSibling;
  }
}

export function create<Kind extends Node>(source: Kind): Kind {
  const node = document.importNode(source, true);
  remember(node, source);
  return node;
}

function morphAttributes(element: Element, before: Element, next: Element): void {
  for (const { name } of before.attributes) {
    if (!next.hasAttribute(name)) element.removeAttribute(name);
  }
  for (const { name, value } of next.attributes) {
    if (before.getAttribute(name) !== value) element.setAttribute(name, value);
  }
}

const chosenOf = (select: HTMLSelectElement): string[] =>
  Array.from(select.selectedOptions, ({ value }) => value);

/** The values that the markup of a `<select>` selects. */
function presetOf(select: HTMLSelectElement): string[] {
  const options = [...select.options];
  const marked = options.filter(({ defaultSelected }) => defaultSelected);
  const first = select.multiple ? [] : options.filter(({ disabled }) => !disabled).slice(0, 1);
  return (marked.length > 0 ? marked : first).map(({ value }) => value);
}

function setText(field: HTMLInputElement | HTMLTextAreaElement, text: string): void {
  if (field.value === text) return;
  const { selectionStart, selectionEnd } = field;
  field.value = text;
  if (field === document.activeElement && selectionStart !== null) {
    field.setSelectionRange(selectionStart, selectionEnd);
  }
}

/**
 * Remembers a field's value before the field changes, and returns the function that sets it
 * afterwards. A field that still shows what the last markup said follows the new markup; any other
 * keeps what the member entered.
 */
function holdValue<Kind extends Element>(field: Kind, before: Kind, next: Kind): () => void {
  if (field instanceof HTMLSelectElement) {
    const [was, now] = [before, next] as unknown as [HTMLSelectElement, HTMLSelectElement];
    const chosen = chosenOf(field);
    const isOffered = chosen.every((value) => [...now.options].some((o) => o.value === value));
    const isOwn = isOffered && JSON.stringify(chosen) !== JSON.stringify(presetOf(was));
    const wanted = isOwn ? chosen : presetOf(now);
    return () => {
      for (const option of field.options) {
        const selected = wanted.includes(option.value);
        if (option.selected !== selected) option.selected = selected;
      }
    };
  }
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    const [was, now] = [before, next] as unknown as [HTMLInputElement, HTMLInputElement];
    if (field instanceof HTMLInputElement && ['checkbox', 'radio'].includes(field.type)) {
      const checked = field.checked === was.defaultChecked ? now.defaultChecked : field.checked;
      return () => {
        field.checked = checked;
      };
    }
    if (field.value === was.value) return () => setText(field, now.value);
  }
  return () => {};
}

export function morph(node: Node, next: Node): void {
  const before = sources.get(node);
  if (!before) return;
  if (before.isEqualNode(next) || (node instanceof Element && node.hasAttribute('data-keep'))) {
    // Keeps `before` as the node's source and moves it into the new markup. In its old place it
    // would keep the whole former markup in memory.
    next.parentNode?.replaceChild(before, next);
    return;
  }
  sources.set(node, next);
  if (node instanceof Element && before instanceof Element && next instanceof Element) {
    const settle = holdValue(node, before, next);
    morphAttributes(node, before, next);
    morphChildren(node, next);
    settle();
  } else node.nodeValue = next.nodeValue;
}

/** Unlike `insertBefore`, `moveBefore` keeps frames loaded and animations running. */
function put(parent: Element, node: Node, place: Node | null): void {
  if (node.isConnected && 'moveBefore' in parent && typeof parent.moveBefore === 'function') {
    parent.moveBefore(node, place);
  } else parent.insertBefore(node, place);
}

/** Moving such a node would end a composition or lose a click, so the others move around it. */
const isInUse = (node: Node): boolean =>
  node instanceof Element && (node.contains(document.activeElement) || node.matches(':active'));

/** Puts nodes into a parent in this order. Its other children stay where they are. */
export function arrange(parent: Element, nodes: readonly Node[]): void {
  const waiting = new Set(nodes);
  let place: Node | null = parent.firstChild;
  for (const node of nodes) {
    while (place && !waiting.has(place)) place = place.nextSibling;
    waiting.delete(node);
    const stays = node.parentNode === parent && isInUse(node);
    if (node === place || stays) place = node.nextSibling;
    else put(parent, node, place);
  }
}

/**
 * Browsers that translate a page put their words into elements of this obsolete kind, in place of its
 * texts. Beside the new text, "1 task" would stay as well. They translate the new one too.
 */
const isTranslation = ({ localName }: Element): boolean => localName === 'font';

export function morphChildren(parent: Element, next: Node): void {
  const drawn = new Map<Node, ChildNode>();
  for (const child of Array.from(parent.childNodes)) {
    const source = sources.get(child);
    if (source) drawn.set(source, child);
    // Elements that a script added stay. A text that a script set had replaced the text of the
    // markup, so it is removed and the markup's text comes back.
    else if (!(child instanceof Element) || isTranslation(child)) child.remove();
  }
  const wanted = [...next.childNodes];
  const pairs = pairUp([...drawn.keys()], wanted);
  const nodes = wanted.map((source) => {
    const before = pairs.get(source);
    const node = before && drawn.get(before);
    if (!node) return create(source);
    drawn.delete(before);
    morph(node, source);
    return node;
  });
  for (const unwanted of drawn.values()) unwanted.remove();
  arrange(parent, nodes);
}
