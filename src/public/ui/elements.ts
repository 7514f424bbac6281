// The page's frame stands in its document; the parts find its controls by their ids.

/** The element with an id. One that is missing or of another kind is a fault of the page itself. */
export function byId<Kind extends HTMLElement>(id: string, kind: new () => Kind): Kind {
  const element = document.getElementById(id);
  if (element instanceof kind) return element;
  throw new Error(`The page lacks its ${kind.name} "${id}"`);
}
