// The page's fixed elements are written in its HTML file. Modules find them by their ids.

/**
 * The element with this id. Throws when it is missing or of another type, which is a mistake in the
 * page itself.
 */
export function byId<Kind extends HTMLElement>(id: string, kind: new () => Kind): Kind {
  const element = document.getElementById(id);
  if (element instanceof kind) return element;
  throw new Error(`The page lacks its ${kind.name} "${id}"`);
}
